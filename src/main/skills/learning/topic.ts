import type { HubScope } from '@marnu/maker-shared/channels'

/** What a skill is to be about. */
export interface LearnTopic {
  /** In the user's words. Empty: what the session has taught. */
  readonly text: string
  /** A skill of the hub that is to be fitted to how the user works. */
  readonly published?: { readonly name: string; readonly scope: HubScope }
}

/** "hub:release-notes for our app" and "hub:team:release-notes" begin with a skill that others have published. */
export function parseTopic(said: string): LearnTopic {
  const [, scope, name, rest = ''] =
    /^hub:(?:(market|team):)?([a-z0-9][a-z0-9-]*)(?!\S)([\s\S]*)$/.exec(said.trim()) ?? []
  if (!name) return { text: said.trim() }
  return { text: rest.trim(), published: { name, scope: scope === 'team' ? 'team' : 'market' } }
}
