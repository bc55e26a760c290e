/*
 * Puts a refusal into words, followed in parentheses by its path or, without one, by what was
 * said.
 */
import type { SkillRefusal } from '@marnu/maker-shared/channels'
import { visibleText } from '../../common/visibleText'
import type { useText } from '../../texts'

export function describeRefusal(t: ReturnType<typeof useText>, { failure, path, said }: SkillRefusal): string {
  const text = t(`skills.failures.${failure}`)
  const more = path ?? said
  return more ? `${text} (${visibleText(more)})` : text
}
