/*
 * Puts a refusal into words, with the path in parentheses if there is one.
 */
import type { SkillRefusal } from '@marnu/maker-shared/channels'
import type { useText } from '../../texts'

export function describeRefusal(t: ReturnType<typeof useText>, { failure, path }: SkillRefusal): string {
  const said = t(`skills.failures.${failure}`)
  return path ? `${said} (${path})` : said
}
