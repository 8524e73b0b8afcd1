/** Names the part of the engine's file that holds its program. */
const SECTION = "quarn-engine";

/**
 * The program that the engine's file carries as text. A worker may make no code out of what it is
 * sent, so its script has to begin with it. A compiled module would need none: it gives "" then.
 */
export async function programIn(wasm: Uint8Array<ArrayBuffer>): Promise<string> {
  const module = await WebAssembly.compile(wasm);
  const [section] = WebAssembly.Module.customSections(module, SECTION);
  return section ? new TextDecoder().decode(section) : "";
}

/** A WebAssembly file with nothing in it but a program. */
export function fileOf(program: string): Uint8Array<ArrayBuffer> {
  const name = new TextEncoder().encode(SECTION);
  const text = new TextEncoder().encode(program);
  const size = 1 + name.length + text.length;
  // "\0asm", version 1, then a custom section: 0, its size, the name with its length, the text.
  const head = [0, 0x61, 0x73, 0x6d, 1, 0, 0, 0, 0, ...wholeNumber(size), name.length];
  const file = new Uint8Array(head.length + name.length + text.length);
  file.set(head);
  file.set(name, head.length);
  file.set(text, head.length + name.length);
  return file;
}

/** As WebAssembly writes it: seven bits a byte, the lowest first, the top bit set while more follow. */
function wholeNumber(value: number): number[] {
  return value < 128 ? [value] : [(value % 128) + 128, ...wholeNumber(Math.floor(value / 128))];
}
