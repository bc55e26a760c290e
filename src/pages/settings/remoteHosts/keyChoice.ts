import type { LocalSshKey } from '@marnu/maker-shared/remoteHosts/hosts'
import type { Translate } from '../../texts'

/** What tells a key from the others. */
export const describeKey = (t: Translate, { type, comment, inAgent }: LocalSshKey) =>
  [type, comment, inAgent && t('settings.remote.keys.inAgent')].filter(Boolean).join(' · ')
