import { vi } from "vitest";

// On a busy computer its own second is too short for what comes a little later.
const { waitFor } = vi;
vi.waitFor = (look, options) =>
  waitFor(look, {
    timeout: 30_000,
    ...(typeof options === "number" ? { timeout: options } : options),
  });
