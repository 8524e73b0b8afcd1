/** How long a quarn that this computer does not use yet may take to answer. */
const PATIENCE = 10_000;

/** Calls a quarn at any address, in the protocol's JSON form. */
export const ask = (
  server: string,
  method: string,
  message: object,
  { token = "", patience = PATIENCE } = {},
) =>
  fetch(`${server}/quarn.v1.${method}`, {
    method: "POST",
    headers: {
      "Content-Type": "application/json",
      "Connect-Protocol-Version": "1",
      ...(token && { Authorization: `Bearer ${token}` }),
    },
    body: JSON.stringify(message),
    signal: AbortSignal.timeout(patience),
  });
