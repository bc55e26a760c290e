/** Told to the agent with its code. */
export const refuse = (code: string, message: string): Error => Object.assign(new Error(message), { code })
