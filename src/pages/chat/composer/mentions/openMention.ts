import { parseSessionHref } from '@marnu/maker-shared/references/hrefs'
import { useOpenSessionLink } from '../../../frame'
import { sessionList } from '../../../stores/sessions/sessionList'
import { translate } from '../../../texts'
import { absolutePath } from '../../markdown/markdownLinks'
import { resolveLinkPath } from '../../markdown/resolveLinkPath'
import { openFile } from '../../markdown/shownFile'
import type { Mention } from '../editor/composerCommands'

/** Leads to what a message names. */
export function useOpenMention(workingDir: string): (mention: Pick<Mention, 'kind' | 'path'>) => void {
  const openSessionLink = useOpenSessionLink()
  return ({ kind, path }) => {
    if (kind === 'session' && parseSessionHref(path)) return openSessionLink(path)
    void openNamedFile(kind === 'agent' ? definitionOf(path) : path, workingDir)
  }
}

const definitionOf = (agent: string) => `.claude/agents/${agent.replace(/^agent-/, '')}.md`

async function openNamedFile(path: string, workingDir: string): Promise<void> {
  const { candidates } = await resolveLinkPath(path, workingDir)
  await openFile(candidates[0] ?? absolutePath(path, workingDir), { href: path })
}

/** What a session is called whose link stands in a pasted text. */
export function nameSession(href: string): string {
  const sessionId = parseSessionHref(href)?.sessionId
  const row = sessionList.getSnapshot().rows.find(({ id }) => id === sessionId)
  return row?.title || translate('sessionList.untitled')
}
