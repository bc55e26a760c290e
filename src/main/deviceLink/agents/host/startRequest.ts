import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import * as z from 'zod'

const MAX_NOTE_CHARS = 512 * 1024
const name = z.string().min(1).max(512)
/** It becomes a part of names in the tools' names. */
const serverName = z.string().regex(/^[\w.-]{1,64}$/)

/** What a computer says of the agent that it wants to have run here. */
export const startRequest = z.object({
  agentKind: z.enum(AGENT_KINDS),
  sessionId: z.string().regex(/^[A-Za-z0-9_-]{1,64}$/),
  model: name,
  providerId: name.nullish().transform((id) => id ?? null),
  effort: z.string().max(64).nullable(),
  fastMode: z.boolean().default(false),
  planMode: z.boolean().default(false),
  resumeSessionId: name.optional(),
  title: z.string().max(1000).optional(),
  userPrompt: z.string().max(MAX_NOTE_CHARS).optional(),
  /** On the other computer. */
  workingDir: z.string().min(1).max(4096),
  /** What the agent has to know of the place where it works. */
  note: z.string().max(MAX_NOTE_CHARS),
  servers: z.array(z.object({ name: serverName, isTrusted: z.boolean() })).max(100),
  ownTools: z.object({ server: serverName, names: z.array(z.string().regex(/^\w{1,64}$/)).max(50) }),
})

export type StartRequest = z.input<typeof startRequest>

const image = z.object({
  mediaType: z.enum(['image/png', 'image/jpeg', 'image/gif', 'image/webp']),
  data: z.base64().max(8 * 1024 * 1024),
})

/** A message for the agent. Files are named in it, and the agent looks at them with its tools. */
export const farMessage = z.object({
  text: z.string(),
  images: z.array(image).max(100),
  /** The agent may only answer in words. */
  isWordsOnly: z.boolean().default(false),
})

export type FarMessage = z.input<typeof farMessage>
