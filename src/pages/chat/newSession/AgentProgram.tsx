/*
 * Tracks whether the program of an agent is there, fetches it on request and shows how far that
 * has come. useProgram merges the status in the agents store with two local states, the agent
 * asked for and the last refusal, into one Program. AgentProgram draws that object and calls its
 * fetch, so whoever holds the hook can watch the same fetch that the button starts.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { adviceFor } from '@marnu/maker-shared/turnFailures'
import { useEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import { AGENT_NAMES } from '../../common/agentNames'
import { missingProgram } from '../../common/computers'
import { agentsOf, useAgent } from '../../stores/agents'
import { useComputerInView } from '../../stores/devices/ComputerInView'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import styles from './AgentProgram.module.css'

/** The program of the agent that the next session begins with. */
export interface Program {
  /**
   * False also while the status is not known yet.
   */
  readonly isMissing: boolean
  readonly isFetching: boolean
  /** How much of it is there, null until that is known. */
  readonly percent: number | null
  /**
   * Ready to show, in the user's language; undefined during a fetch.
   */
  readonly problem: string | undefined
  fetch(): void
}

export function useProgram(agent: AgentKind | undefined): Program {
  const t = useText()
  const { status } = useAgent(agent)
  const agentStore = agentsOf(useComputerInView())
  const [asked, setAsked] = useState<AgentKind>()
  const [refusal, setRefusal] = useState<string>()
  const percent = status?.downloadPercent ?? null
  const isMissing = status?.binaryReady === false
  // The local state bridges the time until the first percentage arrives. It is compared with the
  // agent, so that a fetch asked for codex doesn't show as one for pi after a switch.
  const isFetching = isMissing && (percent !== null || asked === agent)
  // An old failure is hidden while a new try runs; a refused install comes before the error in the
  // status.
  const failure = isFetching ? undefined : (refusal ?? status?.error)
  // The hook asks for advice even without a failure, but then problem stays undefined. A full disk
  // keeps its own text, and other failures share one.
  const { textKey } = adviceFor({ message: failure ?? '', codes: [] })
  const problem = failure && t(textKey === 'chat.error.diskFull' ? textKey : 'chat.error.programMissing')

  const fetchProgram = async (kind: AgentKind) => {
    // What is sent from now on waits for it.
    flushSync(() => {
      setAsked(kind)
      setRefusal(undefined)
    })
    try {
      // Starts after flushSync has rendered, so isFetching can already be true when the store is
      // called.
      await agentStore.install(kind)
    } catch (failure) {
      setRefusal(String(failure))
    } finally {
      setAsked(undefined)
    }
  }
  // Without an agent this does nothing. The promise can be dropped because a failed install ends
  // up in problem.
  return { isMissing, isFetching, percent, problem, fetch: () => void (agent && fetchProgram(agent)) }
}

interface AgentProgramProps {
  readonly agent: AgentKind
  readonly program: Program
}

/** Fetches the program of an agent that this computer lacks. */
export function AgentProgram({ agent, program }: AgentProgramProps) {
  const t = useText()
  // Without a percentage the progress element gets no value, which browsers draw as work of
  // unknown length; 41.6 is shown as 42 %.
  const { isFetching, percent, problem } = program
  const name = AGENT_NAMES[agent]
  const deviceId = useComputerInView()
  const agentStore = agentsOf(deviceId)

  // The user may have installed it by hand meanwhile.
  useEffect(() => {
    const look = () => void agentStore.refreshStatus(agent)
    window.addEventListener('focus', look)
    return () => window.removeEventListener('focus', look)
  }, [agentStore, agent])

  return (
    <section className={styles.program}>
      <div className={styles.words}>
        <div>{isFetching ? t('newSession.program.fetching', { name }) : missingProgram(t, name, deviceId)}</div>
        {problem && (
          <p role="alert" className={styles.problem}>
            {problem}
          </p>
        )}
        {isFetching && (
          <progress className={styles.progress} max={100} {...(percent === null ? {} : { value: percent })} />
        )}
      </div>
      {isFetching ? (
        <span className={styles.percent}>{percent === null ? '' : `${Math.round(percent)} %`}</span>
      ) : (
        <Button variant="primary" size="small" onClick={program.fetch}>
          {t(problem ? 'newSession.program.again' : 'newSession.program.fetch')}
        </Button>
      )}
    </section>
  )
}
