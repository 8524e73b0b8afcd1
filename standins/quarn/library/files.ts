/*
 * Lists the parts inside a picked file and draws one of them for a preview. Both ways fetch the
 * bytes through bytesOf first. openFile keeps what it finds in a zip as blobs of their own, while
 * previewFile runs as a task and answers with the hash of an STL.
 */
import { create } from "@bufbuild/protobuf";
import {
  FileKind,
  type FileRef,
  type OpenedFile,
  OpenedFileSchema,
  TaskKind,
} from "../../../protocol";
import { isPart, partsInZip } from "../mesh/read";
import { writeStl } from "../mesh/stl";
import { readProject } from "../mesh/three-mf";
import { tasksOf } from "../notices/tasks";
import type { Quarn } from "../quarn";
import { invalid } from "../refusals";
import { bytesOf, shapeIn } from "./bringing";
import { kindOf } from "./reading";

/** The 3D files in a file: itself, or those in a zip. */
export async function openFile(quarn: Quarn, file: FileRef | undefined): Promise<OpenedFile[]> {
  const bytes = await bytesOf(quarn, file);
  if (!file) return [];
  // The name alone decides here: a file that is neither a zip nor a part gives an empty list, not
  // an error.
  if (!/\.zip$/i.test(file.name)) return isPart(file.name) ? [opened(file, "", bytes)] : [];
  const files: OpenedFile[] = [];
  for (const [inside, content] of partsIn(file.name, bytes)) {
    const name = inside.split("/").pop() ?? inside;
    // A part from a zip gets its own hash and size, so that it can be asked for later without the
    // zip. Its path runs on through the zip, as in "things.zip/a/b.stl".
    const sha256 = await quarn.blobs.put(content);
    const part = {
      ...file,
      name,
      sha256,
      size: BigInt(content.length),
      path: `${file.path}/${inside}`,
    };
    files.push(opened(part, inside, content));
  }
  return files;
}

function partsIn(name: string, bytes: Uint8Array) {
  try {
    return partsInZip(bytes);
  } catch (error) {
    throw invalid(`${name} could not be opened: ${error instanceof Error ? error.message : error}`);
  }
}

function opened(file: FileRef, inside: string, bytes: Uint8Array): OpenedFile {
  const kind = kindOf(file.name);
  // Other kinds count 0 plates and are not parsed.
  const plates = kind === FileKind.PROJECT ? platesIn(bytes) : 0;
  return create(OpenedFileSchema, { file, inside, kind, plates });
}

/** What cannot be read is said when it is drawn or brought in. */
function platesIn(bytes: Uint8Array): number {
  try {
    return readProject(bytes).plates.length;
  } catch {
    return 0;
  }
}

export async function previewFile(quarn: Quarn, file: FileRef | undefined): Promise<string> {
  const task = { kind: TaskKind.PREVIEW_FILE, name: file?.name ?? "" };
  return tasksOf(quarn).run(task, async () => {
    const bytes = await bytesOf(quarn, file);
    return quarn.blobs.put(writeStl(await shapeIn(file?.name ?? "", bytes)));
  });
}
