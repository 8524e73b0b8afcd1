const words = new Uint32Array(3);
const numbers = new Float32Array(words.buffer);

/** The points without repeats, three numbers each: a mesh's triangles share most of their corners. */
export function distinctPoints(points: Float32Array): Float32Array {
  const count = points.length / 3;
  const distinct = new Float32Array(points.length);
  // Open addressing: a place holds the number of a point, counted from 1, and is never full.
  const mask = 2 ** Math.ceil(Math.log2(2 * count + 2)) - 1;
  const places = new Int32Array(mask + 1);
  let kept = 0;
  for (let i = 0; i < points.length; i += 3) {
    const x = points[i] as number;
    const y = points[i + 1] as number;
    const z = points[i + 2] as number;
    let place = hashOf(x, y, z) & mask;
    for (; ; place = (place + 1) & mask) {
      const known = 3 * ((places[place] as number) - 1);
      if (known < 0) {
        distinct[kept] = x;
        distinct[kept + 1] = y;
        distinct[kept + 2] = z;
        kept += 3;
        places[place] = kept / 3;
        break;
      }
      if (distinct[known] === x && distinct[known + 1] === y && distinct[known + 2] === z) break;
    }
  }
  return distinct.slice(0, kept);
}

function hashOf(x: number, y: number, z: number): number {
  // Adding 0 makes one zero of the two.
  numbers[0] = x + 0;
  numbers[1] = y + 0;
  numbers[2] = z + 0;
  let hash = Math.imul(words[0] as number, 0x9e3779b1);
  hash = Math.imul(hash ^ (hash >>> 15) ^ (words[1] as number), 0x85ebca6b);
  hash = Math.imul(hash ^ (hash >>> 13) ^ (words[2] as number), 0xc2b2ae35);
  return hash ^ (hash >>> 16);
}
