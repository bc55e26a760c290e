/*
 * Sends a failure message through `adviceFor` and on to `remedyFor`, so that the wording
 * recognised by the one and the choice made by the other are checked together.
 */
import { GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import { adviceFor } from '@marnu/maker-shared/turnFailures'
import { expect, test } from 'vitest'
import { remedyFor } from './remedyFor'

// For the gateway, `canBuy` changes the button's text but not its path.
test.each([
  ['Credit balance is too low', GATEWAY_PROVIDER_ID, true, 'billing.credit.add', '/settings?tab=account'],
  ['Credit balance is too low', GATEWAY_PROVIDER_ID, false, 'chat.error.openAccount', '/settings?tab=account'],
  ['Credit balance is too low', 'own', true, 'chat.error.openProvider', '/settings?tab=providers&provider=own'],
])(
  '"%s" of %s leads to where credit comes from (personal account: %s)',
  (message, providerId, canBuy, textKey, path) => {
    expect(remedyFor(adviceFor({ message, codes: [] }), providerId, canBuy)).toEqual({ textKey, path })
  },
)
