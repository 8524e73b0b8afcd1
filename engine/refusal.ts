/** What the engine declines to do, in a sentence for the person. */
export class Refusal extends Error {}
