import { closeSync, openSync, readSync } from "node:fs";

/** Whether a program is written for Node, which the application brings along: others may not have one. */
export function isNodeScript(file: string): boolean {
  const head = Buffer.alloc(64);
  const opened = openSync(file, "r");
  try {
    readSync(opened, head);
  } finally {
    closeSync(opened);
  }
  return /^#!.*(\bnode\b|\n":" \/\/)/.test(head.toString("latin1"));
}
