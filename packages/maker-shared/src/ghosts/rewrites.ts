import type { SourcePlugin } from '../inputQueue'
import { isRecord } from '../records'

/** A plug-in has changed a message or an answer. It stands in the metadata of the row, which holds the new text. */
export interface Rewrite extends SourcePlugin {
  /** What was there before: the user can always see it. */
  readonly original: string
}

export const rewriteOf = ({ pluginId, name }: SourcePlugin, original: string): Rewrite => ({ pluginId, name, original })

/** An answer in the agent's own words: no plug-in speaks for it to another agent. */
export const ownWordsOf = (content: string, agentMeta: unknown): string => readRewrite(agentMeta)?.original ?? content

export function readRewrite(agentMeta: unknown): Rewrite | undefined {
  const { pluginId, name, original } = (isRecord(agentMeta) && isRecord(agentMeta.rewrite) && agentMeta.rewrite) || {}
  return typeof pluginId === 'string' && typeof name === 'string' && typeof original === 'string'
    ? { pluginId, name, original }
    : undefined
}
