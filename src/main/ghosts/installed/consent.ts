import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import {
  describeGhostUpdate,
  evaluateGhostInstallConsent,
  type GhostConsentFacts,
  type GhostConsentRequest,
} from '@marnu/maker-shared/ghosts/permissions'
import { IpcError, throwIpcError } from '@marnu/maker-shared/ipcErrors'

/** Who agrees to what a package may do. */
export type GhostConsentPolicy =
  /** It came with the app. */
  | { readonly mode: 'exempt' }
  /** Nobody is there to be asked: only what needs no question goes on. */
  | { readonly mode: 'automatic' }
  | ({
      readonly mode: 'prompt'
      readonly prompt: GhostConsentPrompt
      /** Also about an update that may do no more than before: nobody knows what its maker has written. */
      readonly asksAlways?: boolean
    } & Omit<GhostConsentRequest, 'requestId' | 'facts'>)

/** False: the user has refused. It fails where the question can't be shown. */
export type GhostConsentPrompt = (request: Omit<GhostConsentRequest, 'requestId'>) => Promise<boolean>

/** The user has to be asked, and this was no time for that. */
export class GhostInstallConsentRequiredError extends IpcError {
  readonly facts: GhostConsentFacts
  constructor(facts: GhostConsentFacts) {
    super('PRECONDITION_FAILED', `${facts.name} ${facts.version} needs the user's consent`)
    this.facts = facts
  }
}

/** Goes on once the user has agreed to all that is new. */
export async function obtainGhostInstallConsent(
  policy: GhostConsentPolicy,
  installed: GhostManifest | null,
  next: GhostManifest,
): Promise<void> {
  if (policy.mode === 'exempt') return
  const isAsked = policy.mode === 'prompt' && policy.asksAlways
  const facts =
    evaluateGhostInstallConsent(installed, next) ?? (isAsked && installed ? describeGhostUpdate(installed, next) : null)
  if (!facts) return
  if (policy.mode === 'automatic') throw new GhostInstallConsentRequiredError(facts)
  const { initiator, origin, originLabel } = policy
  const isAgreed = await policy
    .prompt({ initiator, origin, ...(originLabel && { originLabel }), facts })
    .catch(() => throwIpcError('PRECONDITION_FAILED', '当前无法显示插件安装确认，请稍后重试'))
  if (!isAgreed) {
    throwIpcError('MUTATION_CANCELLED', facts.kind === 'install' ? '用户取消了插件安装' : '用户取消了插件更新')
  }
}
