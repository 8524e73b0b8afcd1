/*
 * Trades a typed pairing code for a token, then tries that token with a second call before handing
 * it out. Typing mistakes are found before anything is sent. Trouble with the input, the network
 * or the answer is returned as a sentence for people, so a caller gets either a server with its
 * token or a problem.
 */
import { joinCode, quarnAddress } from "../../bridge/address";
import { discard } from "../discard";
import { objectIn, textOf } from "../json";
import { type NetworkTrouble, troubleOf } from "../network-trouble";
import { ask } from "./ask";
import type { Announcement } from "./host";

/**
 * Each phrase follows the colon in reachProblem's sentence. A kind of trouble that is not listed
 * leaves the sentence without a reason.
 */
const REASONS: Partial<Record<NetworkTrouble, string>> = {
  refused: "nothing is listening there",
  late: "it did not answer",
  offline: "this computer is offline",
  "no way": "there is no way to it from this network",
  "no host": "that name is not known",
};

/** Asks a quarn for a token with its pairing code. Gives where it serves, or why not in a sentence. */
export async function joinQuarn(
  typed: string,
  typedCode: string,
  device: string,
): Promise<Announcement | { problem: string }> {
  const server = quarnAddress(typed);
  if (!server) {
    return { problem: "That is not an address of a quarn. It looks like 192.168.1.20:7850." };
  }
  const code = joinCode(typedCode);
  if (!code) return { problem: "The code is six digits." };

  let answer: Response;
  let text: string;
  try {
    answer = await ask(server, "PairService/Join", { code, name: device });
    // Inside the try because the time limit of the call also covers the body, which can still
    // break off after the status came.
    text = await answer.text();
  } catch (failure) {
    return { problem: reachProblem(server, failure) };
  }
  if (!answer.ok) return { problem: joinProblem(answer.status, text) };
  const token = textOf(objectIn(text)?.token);
  if (!token) {
    return {
      problem: "That address answered, but it did not give a token. Does it run the newest quarn?",
    };
  }
  // A token that the quarn does not take is never returned.
  const problem = await accepts(server, token);
  return problem ? { problem } : { server, token };
}

/** Empty when the quarn takes the token, else a sentence. */
async function accepts(server: string, token: string): Promise<string> {
  try {
    const answer = await ask(server, "PrinterService/ListPrinters", {}, { token });
    // The status alone decides here, so the body is not read.
    discard(answer);
    const { ok, status } = answer;
    if (ok) return "";
    return status === 401 || status === 403
      ? "The quarn made a token and then did not take it."
      : `The quarn answered ${status}.`;
  } catch (failure) {
    return reachProblem(server, failure);
  }
}

export function reachProblem(server: string, failure: unknown): string {
  const { name } = failure as Error;
  // The time limit in ask ends a fetch with a TimeoutError, which is told apart by name before
  // troubleOf is asked.
  const trouble = name === "TimeoutError" || name === "AbortError" ? "late" : troubleOf(failure);
  const why = trouble && REASONS[trouble];
  return `No quarn answered at ${server}${why ? `: ${why}` : ""}.`;
}

function joinProblem(status: number, text: string): string {
  const message = textOf(objectIn(text)?.message).trim();
  // The quarn's own words go before anything made from the status.
  if (message) return sentence(message);
  return status === 404
    ? "That address answered, but not as a quarn that can be joined. Does it run the newest quarn?"
    : `The quarn answered ${status}.`;
}

export function sentence(words: string): string {
  const text = words.trim();
  // "that code has run out" becomes "That code has run out.", and "try again!" keeps its mark.
  // Empty words would give a lone full stop, so joinProblem checks for them first.
  const end = /[.!?]$/.test(text) ? "" : ".";
  return text.charAt(0).toUpperCase() + text.slice(1) + end;
}
