/** The way of the `quarn` command to the account service, whose credential only the shell can open. */

/** Ends the service that runs, and starts one while the settings name an account. */
export async function startClientApi(): Promise<void> {}

export async function stopClientApi(): Promise<void> {}
