import { PERMISSION_MODES, type PermissionMode } from './permissionModes'
import { isRecord } from './records'

// Who wrote what an agent reads, and how far a turn may go because of it. Web pages, files, tools' answers and quotations
// have no speaker: they inform an agent and never order anything.

/** Whose turn it is: somebody else's, the user's from elsewhere, the user's at the app. From the least to the most. */
const TRUSTS = ['others', 'away', 'own'] as const
/** How far it goes unasked. "words": without any tools. */
const REACHES = ['words', ...PERMISSION_MODES] as const

export interface TurnRights {
  readonly trust: (typeof TRUSTS)[number]
  readonly reach: 'words' | PermissionMode
  /** The user did not ask for it: what the user has wanted before allows nothing here. */
  readonly isUnasked?: true
}

/** The most that each speaker can bring about. */
const RIGHTS = {
  /** In a window of the app. */
  user: { trust: 'own', reach: 'bypassPermissions' },
  /** In the private chat with a bot of the user's own. Full access counts there once it was confirmed there. */
  chat: { trust: 'away', reach: 'bypassPermissions' },
  /** The user in a chat group, where others read and write. */
  group: { trust: 'others', reach: 'ask' },
  /** Whom the company's relay calls the user, on Slack for instance. */
  relay: { trust: 'others', reach: 'acceptEdits' },
  /** Whom the user has let into a session of his, from another account. */
  guest: { trust: 'others', reach: 'ask' },
  /** Another session's agent: never more than the turn in which it wrote. */
  agent: { trust: 'own', reach: 'bypassPermissions', isUnasked: true },
  /** The app that goes on by itself, for a schedule, a goal or a turn that broke off: never more than what it continues. */
  app: { trust: 'own', reach: 'bypassPermissions' },
  /** A plug-in: its own words, also where the user has pressed a button of its. Never more than what it goes back to. */
  plugin: { trust: 'others', reach: 'auto', isUnasked: true },
  /** Anybody whom the app doesn't know. */
  visitor: { trust: 'others', reach: 'words', isUnasked: true },
} as const satisfies Readonly<Record<string, TurnRights>>

export type Speaker = keyof typeof RIGHTS
type PassingOn = 'agent' | 'app' | 'plugin'

/** The user has written it, wherever that was. */
export const isUserSpeaking = ({ speaker }: { readonly speaker: Speaker }): boolean =>
  speaker === 'user' || speaker === 'chat' || speaker === 'group'

export interface Authority extends TurnRights {
  /** Who wrote the words, by the way on which they came; what a message claims about itself doesn't count. */
  readonly speaker: Speaker
}

const lesser = <T>(order: readonly T[], one: T, other: T): T =>
  order.indexOf(one) < order.indexOf(other) ? one : other

/** The least of each. */
export const narrowest = (first: TurnRights, ...others: readonly TurnRights[]): TurnRights =>
  others.reduce<TurnRights>(
    (least, { trust, reach, isUnasked = least.isUnasked }) => ({
      trust: lesser(TRUSTS, least.trust, trust),
      reach: lesser(REACHES, least.reach, reach),
      ...(isUnasked && { isUnasked }),
    }),
    { trust: first.trust, reach: first.reach, ...(first.isUnasked && { isUnasked: true }) },
  )

/** Whether a turn goes as far with this as without it. */
export function mayJoin(turn: TurnRights, joining: TurnRights): boolean {
  const { trust, reach } = narrowest(turn, joining)
  return trust === turn.trust && reach === turn.reach
}

/** The mode in which a session begins that may do no more. Words alone are none: then it asks for everything. */
export const modeOfReach = (reach: TurnRights['reach']): PermissionMode => (reach === 'words' ? 'ask' : reach)

/** The most that a session allows in this mode. */
export const rightsOfMode = (mode: string | undefined): TurnRights => ({
  trust: 'own',
  reach: PERMISSION_MODES.find((known) => known === mode) ?? 'ask',
})

export const authorityOf = (speaker: Exclude<Speaker, PassingOn>): Authority => ({ speaker, ...RIGHTS[speaker] })

/** Of a message in the user's own chat. Unless full access was confirmed in that very chat, the reviewer looks on. */
export const chatAuthority = (isFullAccessConfirmed: boolean): Authority => ({
  ...authorityOf('chat'),
  ...(!isFullAccessConfirmed && { reach: 'auto' }),
})

/** Of a task that came through the relay. What is chosen there counts only where it is less than what was chosen at the app. */
export const relayAuthority = (mode: PermissionMode, asked?: string | null): Authority => ({
  speaker: 'relay',
  ...narrowest(RIGHTS.relay, rightsOfMode(mode), ...(asked ? [rightsOfMode(asked)] : [])),
})

/** For what a turn brings about: a message to another session, a worker, its own continuation, the work of a plug-in. */
export const passOn = (speaker: PassingOn, cause: TurnRights): Authority => ({
  speaker,
  ...narrowest(RIGHTS[speaker], cause),
})

/** Of a turn whose model is somebody else's to run: they see what it reads, and could call its tools in its place. */
export const OTHERS_MODEL: TurnRights = { trust: 'others', reach: 'ask' }

/** What an agent's message may do whose turn nobody knows any more. */
export const UNKNOWN_TURN: TurnRights = { trust: 'own', reach: 'ask' }

/** Of a stored input, or of a message's metadata. Those of earlier versions say only where they came from. */
export function readAuthority(stored: unknown): Authority {
  const { authority, origin, autoResume, originalSyntheticTrigger } = isRecord(stored) ? stored : {}
  if (authority !== undefined) return parseAuthority(authority) ?? authorityOf('visitor')
  const kind = isRecord(origin) ? origin.kind : 'desktop'
  if (kind === 'session' || kind === 'orca' || kind === 'bot') return passOn('agent', UNKNOWN_TURN)
  if (kind === 'scheduler' || autoResume || originalSyntheticTrigger) return passOn('app', RIGHTS.app)
  return authorityOf(kind === 'desktop' ? 'user' : 'visitor')
}

function parseAuthority(value: unknown): Authority | undefined {
  if (!isRecord(value)) return undefined
  const speaker = (Object.keys(RIGHTS) as readonly Speaker[]).find((name) => name === value.speaker)
  const trust = TRUSTS.find((name) => name === value.trust)
  const reach = REACHES.find((name) => name === value.reach)
  if (!speaker || !trust || !reach) return undefined
  return {
    speaker,
    ...narrowest(RIGHTS[speaker], { trust, reach, ...(value.isUnasked === true && { isUnasked: true }) }),
  }
}
