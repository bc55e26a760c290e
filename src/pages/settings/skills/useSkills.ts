/*
 * Reads the skills for the recent working directories, at first and whenever the host reports a
 * change. Reads can overlap, so each takes a number and only the latest may set the state.
 */
import type { Skill } from '@marnu/maker-shared/channels'
import { useCallback, useEffect, useRef, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure } from '../../texts'

interface SkillsView {
  /**
   * Undefined until a first read has succeeded. A later failure leaves the last list in place
   * beside its reason.
   */
  readonly skills: readonly Skill[] | undefined
  /** Why there is no list. */
  readonly failure: string | undefined
  read(): Promise<void>
}

/** The skills of this computer: the user's, and those of the projects of late. */
export function useSkills(): SkillsView {
  const [skills, setSkills] = useState<readonly Skill[]>()
  const [failure, setFailure] = useState<string>()
  const latest = useRef(0)

  const read = useCallback(async () => {
    const own = ++latest.current
    try {
      const found = await hostBridge.skills.list(await hostBridge.localDb.recentWorkdirs.list())
      if (own !== latest.current) return
      setSkills(found)
      setFailure(undefined)
    } catch (error) {
      if (own === latest.current) setFailure(describeFailure(error))
    }
  }, [])

  useEffect(() => {
    void read()
    const stop = hostBridge.skills.onChanged(() => void read())
    return () => {
      // Makes a read that is still under way count for nothing after unmounting.
      latest.current++
      stop()
    }
  }, [read])
  return { skills, failure, read }
}
