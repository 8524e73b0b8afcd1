let program: string | undefined;

/** From now on long work is done by further runs of this program, so that calls need not wait. */
export function workWith(file: string | undefined): void {
  program = file;
}

/** The program to run again; none where it is only a part of another, as in tests. */
export const ownProgram = () => program;
