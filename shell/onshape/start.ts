/** Starts the login's session, the queue of requests and the agent's way to it. */
export async function startOnshape(): Promise<void> {}
