import { pluginHref } from '@marnu/maker-shared/references/hrefs'
import {
  type ComposerDocument,
  composerDrafts,
  isEmptyDraft,
  joinDrafts,
  NEW_SESSION_DRAFT,
} from '../../stores/composerDrafts'

interface CalledPlugin {
  readonly key: string
  readonly name: string
}

/** A message that names the plug-in, and what it is to do. */
export const messageTo = ({ key, name: label }: CalledPlugin, wish = ''): ComposerDocument => ({
  type: 'doc',
  content: [
    {
      type: 'paragraph',
      content: [
        { type: 'mentionChip', attrs: { kind: 'plugin', path: pluginHref(key), label } },
        { type: 'text', text: ` ${wish}` },
      ],
    },
  ],
})

/** Names it in the next new session, below what the user has written there already. */
export function callInNewSession(plugin: CalledPlugin, wish?: string): void {
  const present = composerDrafts.get(NEW_SESSION_DRAFT)
  const draft = { text: messageTo(plugin, wish), attachments: [] }
  composerDrafts.setComposerDraft(NEW_SESSION_DRAFT, isEmptyDraft(present) ? draft : joinDrafts([present, draft]))
}
