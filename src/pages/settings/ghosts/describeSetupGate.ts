/*
 * Builds the sentence from two nested joins: labels within a group are alternatives, while the
 * groups and the logins to renew are listed one after another.
 */
import type { GhostSetupStatus } from '@marnu/maker-shared/ghosts/setup'
import { visibleText } from '../../common/visibleText'
import type { Translate } from '../../texts'

/** What a plug-in still needs of the user, in one sentence. */
export function describeSetupGate(
  { missingGroups, reauth }: Pick<GhostSetupStatus, 'missingGroups' | 'reauth'>,
  t: Translate,
): string {
  const labelsOf = (needs: GhostSetupStatus['reauth']) => needs.map(({ label }) => visibleText(label))
  const groups = missingGroups.map((group) => labelsOf(group).join(t('settings.ghosts.setupGate.anySeparator')))
  const items = [...groups, ...labelsOf(reauth)].join(t('settings.ghosts.setupGate.groupSeparator'))
  // One missing group is enough for the wording about missing things, even if logins are listed
  // too. The other wording is used when no group is missing.
  return t(`settings.ghosts.setupGate.${groups.length ? 'descriptionMissing' : 'descriptionReauth'}`, { items })
}
