import { create } from "@bufbuild/protobuf";
import { type FileRef, type OpenedFile, OpenedFileSchema, TaskKind } from "../../protocol";
import { unusedFilesOf } from "../keeping/unused-files";
import { tasksOf } from "../notices/tasks";
import type { Quarn } from "../quarn";
import { fileReaders } from "./reader-process";

/** The 3D files in a file: itself, or those in a zip. */
export async function openFile(quarn: Quarn, file: FileRef | undefined): Promise<OpenedFile[]> {
  const found = await fileReaders(quarn).read("contents", file);
  return found.map(({ inside, sha256, size, ...about }) => {
    const name = inside.split("/").pop() ?? inside;
    const path = `${file?.path}/${inside}`;
    const part = inside && file ? { ...file, name, sha256, size: BigInt(size), path } : file;
    return create(OpenedFileSchema, { file: part, inside, ...about });
  });
}

export async function previewFile(quarn: Quarn, file: FileRef | undefined): Promise<string> {
  const task = { kind: TaskKind.PREVIEW_FILE, name: file?.name ?? "" };
  const shape = await tasksOf(quarn).run(task, () => fileReaders(quarn).read("shape", file));
  // A file that has the very bytes of its shape is the person's own.
  if (shape !== file?.sha256) unusedFilesOf(quarn).canMakeAgain([shape]);
  return shape;
}
