import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { Customization } from '@marnu/maker-shared/channels'
import * as fuzzysort from 'fuzzysort'
import { useEffect, useState } from 'react'
import { bridgeOf } from '../../../host'
import type { MentionMatch } from '../fileMatches'

const FOLDER = '.claude/agents/'

/** The project's own subagents, as far as the agent that reads the message knows how to call one. */
export function useSubagents(
  files: readonly string[],
  sessionId: string,
  workingDir: string,
  agentKind: AgentKind | undefined,
): readonly Customization[] {
  const [agents, setAgents] = useState<readonly Customization[]>([])
  const canHave = agentKind === 'claude-code' && files.some((file) => file.startsWith(FOLDER))
  useEffect(() => {
    if (!canHave) return setAgents([])
    let isCurrent = true
    bridgeOf(sessionId)
      .customizations.list(workingDir)
      .then(
        ({ items }) => isCurrent && setAgents(items.filter(isProjectAgent)),
        // Their files can still be named.
        () => undefined,
      )
    return () => {
      isCurrent = false
    }
  }, [canHave, sessionId, workingDir])
  return agents
}

const isProjectAgent = ({ agentKind, kind, scope, name, parseError }: Customization) =>
  agentKind === 'claude-code' && kind === 'agent' && scope === 'project' && !parseError && /^[\w-]+$/.test(name)

export function toAgentMatches(agents: readonly Customization[], query: string): MentionMatch[] {
  return agents.flatMap(({ name, description = '' }) => {
    const score = query ? fuzzysort.single(query, name)?.score : 1
    // By this name Claude Code lets the subagent do it.
    return score === undefined
      ? []
      : [{ kind: 'agent', path: `agent-${name}`, label: name, detail: description, score }]
  })
}
