interface Bed {
  id: number;
  name: string;
  detail: string;
  state: string;
  at: number;
}

/** What both lists draw, held as the pages hold the server's records. */
export class Beds {
  all = $state.raw<Bed[]>([]);

  constructor(count: number) {
    const at = Date.now();
    this.all = Array.from({ length: count }, (_, id) => ({
      id,
      name: `Bed ${id}`,
      detail: `${id % 12} parts`,
      state: "Ready",
      at: at - id * 1000,
    }));
  }

  rename(place: number, name: string): void {
    const bed = this.all[place];
    if (bed) this.all = this.all.with(place, { ...bed, name });
  }
}
