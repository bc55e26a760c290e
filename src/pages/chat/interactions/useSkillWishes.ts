import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import { textOf } from '@marnu/maker-shared/records'
import { useEffect, useState } from 'react'
import { bridgeOf } from '../../host'

const NONE: readonly string[] = []

/** What a skill that the agent wants to use runs or may do by itself; undefined until that is known. */
export function useSkillWishes(
  { toolName, input }: PermissionRequest,
  sessionId: string | undefined,
  workingDir: string,
) {
  const name = toolName === 'Skill' ? textOf(input.skill) : undefined
  const [wishes, setWishes] = useState<readonly string[]>()
  useEffect(() => {
    if (name === undefined) return
    let isGone = false
    // Where nobody knows the skill, its name is all that can be told.
    readWishes(name, sessionId, workingDir)
      .catch(() => NONE)
      .then((found) => !isGone && setWishes(found))
    return () => {
      isGone = true
    }
  }, [name, sessionId, workingDir])
  return name === undefined ? NONE : wishes
}

async function readWishes(name: string, sessionId: string | undefined, workingDir: string): Promise<readonly string[]> {
  const { skills: host } = bridgeOf(sessionId)
  const skills = await host.list(workingDir ? [workingDir] : [])
  const skill = skills.find((one) => one.name === name && one.agents.includes('claude-code'))
  const preview = skill && (await host.preview(skill.folder))
  return preview?.ok ? preview.wishes : NONE
}
