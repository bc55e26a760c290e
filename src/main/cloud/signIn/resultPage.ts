import type { HostText } from '../../foundation/types'
import type { ResultVariant } from './loopbackCallback'

const KEYS = {
  success: 'accountSignIn.page.success',
  error: 'accountSignIn.page.error',
  warning: 'accountSignIn.page.warning',
} as const

/** What the browser shows once it has brought its answer. */
export const renderResultPage =
  (t: HostText, language: () => string) =>
  (variant: ResultVariant): string =>
    `<!doctype html><html lang="${language()}"><meta charset="utf-8"><title>Marnu</title>` +
    `<p style="font: 16px system-ui; margin: 4em">${t(KEYS[variant])}</p></html>`
