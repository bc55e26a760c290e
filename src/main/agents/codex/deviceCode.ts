import type { LoginPage } from '@marnu/maker-shared/channels'

const SIGN_IN_HOST = 'auth.openai.com'
const USER_CODE = /(?<![\w-])[A-Z0-9]{4,8}(?:-[A-Z0-9]{4,8})+(?![\w-])/

/** The code to type in, and the page that asks for it. Both must be there, and nobody else's page will do. */
export function parseCodexDeviceCodeProgress(output: string): Required<LoginPage> | null {
  const userCode = USER_CODE.exec(output)?.[0]
  if (!userCode) return null
  for (const [found] of output.matchAll(/https:\/\/[^\s<>"']{1,1000}/g)) {
    const address = found.replace(/[.,;:!?)\]]+$/, '')
    if (URL.canParse(address) && new URL(address).host === SIGN_IN_HOST) return { address, userCode }
  }
  return null
}
