/** Tells the agent where to reach Onshape, while this can be told. */
export const onshapeAgentEnv = (): Record<string, string> => ({});
