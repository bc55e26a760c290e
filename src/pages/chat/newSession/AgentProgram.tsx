import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { useEffect, useState } from 'react'
import { AGENT_NAMES } from '../../common/agentNames'
import { agentStore, useAgent } from '../../stores/agents'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import styles from './AgentProgram.module.css'

export function useIsProgramMissing(agent: AgentKind | undefined): boolean {
  return useAgent(agent).status?.binaryReady === false
}

/** Fetches the program of an agent that this computer lacks. */
export function AgentProgram({ agent }: { readonly agent: AgentKind }) {
  const t = useText()
  const { status } = useAgent(agent)
  const [isAsked, setAsked] = useState(false)
  const [refusal, setRefusal] = useState<string>()
  const percent = status?.downloadPercent ?? null
  const isFetching = percent !== null || isAsked
  const problem = isFetching ? undefined : (refusal ?? status?.error)
  const name = AGENT_NAMES[agent]

  // The user may have installed it by hand meanwhile.
  useEffect(() => {
    const look = () => void agentStore.refreshStatus(agent)
    window.addEventListener('focus', look)
    return () => window.removeEventListener('focus', look)
  }, [agent])

  const fetchProgram = async () => {
    setAsked(true)
    setRefusal(undefined)
    try {
      await agentStore.install(agent)
    } catch (failure) {
      setRefusal(describeFailure(failure))
    } finally {
      setAsked(false)
    }
  }

  return (
    <section className={styles.program}>
      <div className={styles.words}>
        <div>{t(isFetching ? 'newSession.program.fetching' : 'newSession.program.missing', { name })}</div>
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
        <Button variant="primary" size="small" onClick={() => void fetchProgram()}>
          {t(problem ? 'newSession.program.again' : 'newSession.program.fetch')}
        </Button>
      )}
    </section>
  )
}
