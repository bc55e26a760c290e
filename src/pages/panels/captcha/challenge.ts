import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { Store } from '../../ui/Store'

interface Challenge {
  /** Where the page is to be seen, and its own address. */
  readonly view: string
  readonly address: string
  readonly end: (token: string | null) => void
}

class ChallengeStore extends Store<Challenge | null> {
  #isRunning = false

  /**
   * The token of a solved captcha; null when the user has closed it, or while another one is open. Fails when it can't be
   * shown.
   */
  readonly run = async (kind: 'email'): Promise<string | null> => {
    if (this.#isRunning) return null
    this.#isRunning = true
    try {
      const page = await hostBridge.captcha.open(kind)
      return await new Promise((end) => this.replace({ ...page, end }))
    } catch (failure) {
      createPageLogger('renderer/captcha').warn('resolve captcha challenge url failed', failure)
      throw failure
    } finally {
      this.replace(null)
      this.#isRunning = false
      hostBridge.captcha.close().catch(() => {}) // it has closed by itself
    }
  }
}

export const challenge = new ChallengeStore(null)
export const runCaptchaChallenge = challenge.run
