import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import type { Customization, Skill } from '@marnu/maker-shared/channels'
import { groupBy } from '@marnu/maker-shared/groupBy'

interface FoundSkills {
  /** What the agents find by themselves. */
  readonly found: readonly Customization[]
  /** What the app gives to all of them. */
  readonly own: readonly Omit<Skill, 'agents' | 'isEnabled'>[]
  /** The same for each way that leads to a skill. */
  readonly keyOf: (place: string) => string
  readonly isEnabled: (place: string) => boolean
}

/** Every skill once, however many agents find it, and by however many ways. */
export function listSkills({ found, own, keyOf, isEnabled }: FoundSkills): readonly Skill[] {
  const listed = new Map(own.map((skill) => [keyOf(skill.folder), skill]))
  const others = groupBy(
    found.filter(({ absolutePath }) => !listed.has(keyOf(absolutePath))),
    ({ absolutePath }) => keyOf(absolutePath),
  )
  return [
    ...own.map((skill) => ({ ...skill, agents: AGENT_KINDS, isEnabled: isEnabled(skill.folder) })),
    ...[...others.values()].flatMap((items): Skill[] => {
      const [first] = items
      if (!first) return []
      const { name, description, absolutePath: folder, parseError: problem, scope } = first
      return [
        {
          name,
          folder,
          origin: scope === 'project' || scope === 'repo' ? 'project' : 'user',
          // pi gets those of the other agents, too.
          agents: AGENT_KINDS.filter((kind) => kind === 'pi' || items.some(({ agentKind }) => agentKind === kind)),
          isEnabled: isEnabled(folder),
          ...(description && { description }),
          ...(problem && { problem }),
        },
      ]
    }),
  ]
}
