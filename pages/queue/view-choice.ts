/*
 * Shares one choice between the two queue views under one key.
 */
import { KeptChoice } from "../data/kept-choice.svelte";

export const queueView = new KeptChoice("quarn.queue.view", ["stack", "pipeline"]);
