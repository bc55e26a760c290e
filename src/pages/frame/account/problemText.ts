/*
 * Turns the code of a refused or failed sign-in step into a translated text, through a table in
 * which several codes can share one text.
 */
import type { TextKey } from '@marnu/maker-shared/texts'
import type { Translate } from '../../texts'

/**
 * A code that isn't listed, such as the 'INTERNAL' that useLogin sets, gets the general text,
 * which is handed the code as well. USER_CANCELLED can get here only from an 'error' state,
 * because useLogin doesn't report it as a problem.
 */
const PROBLEMS: Readonly<Record<string, TextKey>> = {
  INVALID_CODE: 'accountSignIn.problem.wrongCode',
  INVALID_PARAMS: 'accountSignIn.problem.wrongEmail',
  // The puzzle that proves a person was not accepted. The browser has one of its own.
  CAPTCHA_REQUIRED: 'accountSignIn.problem.captcha',
  CAPTCHA_INVALID: 'accountSignIn.problem.captcha',
  ORG_SSO_NOT_FOUND: 'accountSignIn.problem.noOrganization',
  ORG_REALM_AMBIGUOUS: 'accountSignIn.problem.noOrganization',
  ACCOUNT_NOT_FOUND: 'accountSignIn.problem.noAccount',
  ACCESS_DENIED: 'accountSignIn.problem.denied',
  BROWSER_OPEN_FAILED: 'accountSignIn.problem.noBrowser',
  BROWSER_OPEN_TIMEOUT: 'accountSignIn.problem.noBrowser',
  REQUEST_TIMEOUT: 'accountSignIn.problem.late',
  AUTH_SERVICE_UNAVAILABLE: 'ipcError.AUTH_SERVICE_UNAVAILABLE',
  ORG_REALM_UNAVAILABLE: 'ipcError.AUTH_SERVICE_UNAVAILABLE',
  NETWORK_ERROR: 'ipcError.AUTH_SERVICE_UNAVAILABLE',
  INVALID_RESPONSE: 'ipcError.AUTH_SERVICE_UNAVAILABLE',
  USER_CANCELLED: 'ipcError.AUTH_SERVICE_UNAVAILABLE',
  CREDENTIAL_STORE_UNAVAILABLE: 'ipcError.CREDENTIAL_STORE_UNAVAILABLE',
}

/** What to do about a refused step. */
export const problemText = (t: Translate, code: string): string =>
  t(PROBLEMS[code] ?? 'accountSignIn.problem.other', { code })
