/** The first line that an app says to a keeper, and the answer to it. Frames follow. */
export interface Greeting {
  /** One run of the app that speaks to one agent. It is known again after a break. */
  readonly client: string
  /** So many frames it has got. */
  readonly heard: number
  /** It wants the answer alone. */
  readonly isLook?: boolean
}

export interface Welcome {
  readonly heard: number
  readonly isKnown: boolean
  /** On which the agent reaches the app's computer, and what it says there to be known. */
  readonly port: number
  readonly ticket: string
  /** The agent works, or has said something that no app has stored. */
  readonly isOpen: boolean
}

/** Raised with each change that an earlier keeper wouldn't understand. */
export const KEEPER_PROTOCOL = 1

/** The agent's own input and output. All other streams are connections of the relay. */
export const AGENT_STREAM = 1
