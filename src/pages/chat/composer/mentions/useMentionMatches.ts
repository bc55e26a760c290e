import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { ConversationMatch } from '@marnu/maker-shared/channels'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { useEffect, useMemo, useState } from 'react'
import { bridgeOf, hostBridge, sessionPlaces } from '../../../host'
import { ConversationSearch } from '../../../stores/sessions/ConversationSearch'
import { sessionList } from '../../../stores/sessions/sessionList'
import { useText } from '../../../texts'
import { useStore } from '../../../ui/useStore'
import { createFileFinder, type MentionMatch } from '../fileMatches'
import { findPlugins } from '../plugins/pluginMatches'
import { useCallablePlugins } from '../plugins/useCallablePlugins'
import { createSessionFinder, toAnswerMatches } from './sessionMatches'
import { useOpenWindows } from './useOpenWindows'
import { toAgentMatches, useSubagents } from './useSubagents'

/** Files that stand above the latest sessions before anything was typed. */
const FIRST_FILES = 4

interface MentionPlace {
  readonly workingDir: string
  readonly sessionId: string
  readonly agentKind: AgentKind | undefined
}

/** What fits the typed text, the likeliest first. What was said in sessions comes last, as it has to be looked for. */
export function useMentionMatches(
  query: string,
  { workingDir, sessionId: ownId, agentKind }: MentionPlace,
): readonly MentionMatch[] {
  const untitled = useText()('sessionList.untitled')
  const isHere = sessionPlaces.deviceOf(ownId) === undefined
  const files = useFiles(ownId, workingDir)
  const findFiles = useMemo(() => createFileFinder(files), [files])
  const agents = useSubagents(files, ownId, workingDir, agentKind)
  // As the list stands when the menu opens: it changes with every step of an agent.
  const [findSessions] = useState(() => createSessionFinder({ rows: sessionsBeside(ownId), ownId, untitled }))
  const findWindows = useOpenWindows(ownId, workingDir)
  const plugins = useCallablePlugins(workingDir, isHere)
  const named = useMemo(() => {
    const called = toAgentMatches(agents, query)
    // A subagent is meant, not the file that describes it.
    const found = findFiles(query).filter(({ label }) => !agents.some(({ name }) => label === `${name}.md`))
    const sessions = findSessions(query)
    const windows = [...findWindows(query), ...findPlugins(plugins, query)]
    if (!query) return [...called, ...found.slice(0, FIRST_FILES), ...sessions, ...windows, ...found.slice(FIRST_FILES)]
    return [...called, ...found, ...sessions, ...windows].sort((a, b) => b.score - a.score)
  }, [agents, findFiles, findSessions, findWindows, plugins, query])
  const said = useSaid(isHere ? query : '')
  const answers = useMemo(() => toAnswerMatches(said, untitled), [said, untitled])
  return useMemo(() => [...named, ...answers], [named, answers])
}

/** An agent finds the sessions of its own computer. */
function sessionsBeside(ownId: string): readonly SessionRow[] {
  const place = sessionPlaces.deviceOf(ownId)
  return sessionList.getSnapshot().rows.filter(({ id }) => sessionPlaces.deviceOf(id) === place)
}

/** Shorter words are in every conversation. Han characters say more. */
const isTelling = (query: string) => query.length > 2 || /[\u3040-\u9fff\uac00-\ud7af]{2}/.test(query)

function useSaid(query: string): readonly ConversationMatch[] {
  const [search] = useState(() => new ConversationSearch(hostBridge.localDb.conversations.search))
  const found = useStore(search)
  useEffect(() => {
    void search.search(isTelling(query) ? query : '')
  }, [search, query])
  return found.query === query ? found.results : NOTHING
}

const NOTHING: readonly ConversationMatch[] = []

const known = new Map<string, readonly string[]>()

/** Those from the last time until the folder has been read again. */
function useFiles(sessionId: string, workingDir: string): readonly string[] {
  // Two computers can have a folder of the same name.
  const key = `${sessionPlaces.deviceOf(sessionId) ?? ''} ${workingDir}`
  const [files, setFiles] = useState(known.get(key) ?? [])
  useEffect(() => {
    if (!workingDir) return setFiles([])
    let isCurrent = true
    setFiles(known.get(key) ?? [])
    bridgeOf(sessionId)
      .fileBrowser.listAllFiles({ workdir: workingDir })
      .then(
        (listing) => {
          known.clear()
          known.set(key, listing.files)
          if (isCurrent) setFiles(listing.files)
        },
        // Without the list a file can still be looked for.
        () => undefined,
      )
    return () => {
      isCurrent = false
    }
  }, [sessionId, workingDir, key])
  return files
}
