/*
 * Turns the place named by an advice into the text and path of a button, or into undefined when
 * the advice names no place. Only the provider case also looks at the provider's id, the kind of
 * failure and whether the user can buy credit.
 */
import { GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import type { TextKey } from '@marnu/maker-shared/texts'
import type { Advice } from '@marnu/maker-shared/turnFailures'
import { NEW_SESSION_PATH } from '../../../common/places'
import { settingsPath } from '../../../common/settingsPath'

interface Remedy {
  readonly textKey: TextKey
  readonly path: string
}

/** Where the user can mend a failure, and how the button says so. Members of an organisation buy no credit themselves. */
export function remedyFor(
  { place, textKey }: Pick<Advice, 'place' | 'textKey'>,
  providerId: string | null,
  canBuy: boolean,
): Remedy | undefined {
  switch (place) {
    case undefined:
      return undefined
    case 'newSession':
      return { textKey: 'sidebar.newSession', path: NEW_SESSION_PATH }
    case 'agents':
      return { textKey: 'chat.error.openAgents', path: settingsPath('agents') }
    case 'piPackages':
      return { textKey: 'settings.piPackages.notice.open', path: settingsPath('pi-packages') }
    case 'provider':
      // Both conditions must hold: other failures of the gateway lead to the provider settings
      // below.
      if (providerId === GATEWAY_PROVIDER_ID && textKey === 'chat.error.noCredit') {
        return { textKey: canBuy ? 'billing.credit.add' : 'chat.error.openAccount', path: settingsPath('account') }
      }
      // The id is joined with '&' because the path already has its '?tab=providers'. Encoding
      // keeps an id such as 'a&b' in one parameter, as 'a%26b'; a null or empty id adds none.
      return {
        textKey: 'chat.error.openProvider',
        path: settingsPath('providers') + (providerId ? `&provider=${encodeURIComponent(providerId)}` : ''),
      }
  }
}
