/*
 * Shows a note on the pi versions that a package asks for, with one paragraph for each requirement
 * it is given. It does not compare versions itself but picks the text from the verdict that comes
 * along, and renders nothing for an empty list.
 */
import type { PiRuntimeRequirement } from '@marnu/maker-shared/channels'
import { visibleText } from '../../common/visibleText'
import { type Translate, useText } from '../../texts'
import styles from './piPackages.module.css'

/** Says that a package was made for another pi. Nothing when it fits. */
export function PiRuntimeRequirementNotice({
  requirements,
}: {
  readonly requirements: readonly PiRuntimeRequirement[]
}) {
  const t = useText()
  if (!requirements.length) return null
  return (
    <div role="note" className={styles.requirement}>
      <strong>{t('settings.piPackages.runtimeRequirementTitle')}</strong>
      {requirements.map((requirement) => (
        <p key={requirement.packageName}>{describe(t, requirement)}</p>
      ))}
    </div>
  )
}

function describe(t: Translate, { packageName, range, currentVersion = '', compatible, reason }: PiRuntimeRequirement) {
  // A reason wins over the verdict: with one, even `compatible: false` gives the legacy text.
  // Without one, false gives the mismatch, and anything else counts as unknown, so the list is
  // expected to hold no requirement that is met.
  const kind = reason ? 'runtimeLegacyPackage' : compatible === false ? 'runtimeMismatch' : 'runtimeUnknown'
  return t(`settings.piPackages.${kind}`, { packageName, range: visibleText(range), currentVersion })
}
