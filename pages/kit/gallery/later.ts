/** An answer that takes a while, as a server's does. */
export function later(ms = 1500): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}

export async function refused(): Promise<never> {
  await later(400);
  throw new Error("The printer is busy with another print");
}
