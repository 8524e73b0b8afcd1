import { create } from "@bufbuild/protobuf";
import {
  BranchKind,
  type OnshapeBranch,
  type OnshapePart,
  type OnshapeRef,
  OnshapeRefSchema,
} from "../../../protocol";

/** The element whose parts are listed. */
interface OpenElement {
  document: { id: string; name: string };
  branch: OnshapeBranch;
  name: string;
}

/** Says where a listed part is taken from: the open branch, or its own state of another document. */
export function refOf(part: OnshapePart, { document, branch, name }: OpenElement): OnshapeRef {
  const { documentId, elementId, partId, configuration, versionId, microversion } = part;
  const branchIs = (kind: BranchKind) => (branch.kind === kind ? branch : { id: "", name: "" });
  const workspace = branchIs(BranchKind.WORKSPACE);
  const version = branchIs(BranchKind.VERSION);
  const state =
    documentId === document.id
      ? {
          workspaceId: workspace.id,
          workspaceName: workspace.name,
          versionId: version.id,
          versionName: version.name,
        }
      : { versionId, microversion };
  return create(OnshapeRefSchema, {
    documentId,
    documentName: part.documentName || document.name,
    elementId,
    elementName: part.elementName || name,
    partId,
    partName: part.name,
    configuration,
    ...state,
  });
}
