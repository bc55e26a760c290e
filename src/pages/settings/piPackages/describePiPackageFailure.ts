import type { PiPackageResult } from '@marnu/maker-shared/channels'
import type { Translate } from '../../texts'

type Refusal = Extract<PiPackageResult, { ok: false }>

/** What the program said is only of use where the app knows nothing better. */
export function describePiPackageFailure(t: Translate, { failure, detail }: Refusal): string {
  const text = t(`settings.piPackages.failure.${failure}`)
  const isTelling = failure === 'failed' || failure === 'does-not-load'
  return isTelling && detail ? `${text} ${detail}` : text
}
