/*
 * Turns a mention into the step that shows its target. The hook binds the session, its folder and
 * the router, and the function it returns picks a way by kind: sessions and plug-ins by their
 * hrefs, agents and files as paths through openNamedFile.
 */
import { parsePluginHref, parseSessionHref } from '@marnu/maker-shared/references/hrefs'
import { useNavigate } from 'react-router'
import { pluginPath } from '../../../common/places'
import { useOpenSessionLink } from '../../../common/useOpenSessionLink'
import { absolutePath } from '../../../markdown/markdownLinks'
import { resolveLinkPath } from '../../../markdown/resolveLinkPath'
import { openFile } from '../../../markdown/shownFile'
import type { Mention } from '../editor/composerCommands'

/** Leads to what a message names. */
export function useOpenMention(
  sessionId: string | undefined,
  workingDir: string,
): (mention: Pick<Mention, 'kind' | 'path'>) => void {
  const openSessionLink = useOpenSessionLink()
  const navigate = useNavigate()
  return ({ kind, path }) => {
    if (kind === 'session' && parseSessionHref(path)) return openSessionLink(path)
    if (kind === 'plugin') return void navigate(pluginPath(parsePluginHref(path) ?? ''))
    // They are open already, beside this one.
    if (kind === 'browser-tab' || kind === 'desktop-window') return
    void openNamedFile(kind === 'agent' ? definitionOf(path) : path, sessionId, workingDir)
  }
}

/**
 * The reverse of how an agent's mention is written: 'agent-critic' gives
 * '.claude/agents/critic.md'. Only the prefix at the start is cut.
 */
const definitionOf = (agent: string) => `.claude/agents/${agent.replace(/^agent-/, '')}.md`

async function openNamedFile(path: string, sessionId: string | undefined, workingDir: string): Promise<void> {
  const { candidates } = await resolveLinkPath(path, workingDir, sessionId)
  // The first candidate wins; with none, the path is taken from the working folder.
  await openFile(candidates[0] ?? absolutePath(path, workingDir), { href: path }, sessionId)
}
