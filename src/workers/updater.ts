import { BRAND_IDENTITY } from '@marnu/maker-shared/brandIdentity'
import { type InstallPlan, runInstaller } from '../main/updates/installer'

process.title = BRAND_IDENTITY.updaterName

/** The app says two things: what is to be done, and that it makes way. */
process.once('message', (plan) => {
  const hasGone = new Promise<boolean>((resolve) => {
    process.once('message', (word) => resolve(word === 'go'))
    process.once('disconnect', () => resolve(false))
  })
  void runInstaller(plan as InstallPlan, {
    tell: (word) => void (process.connected && process.send?.(word)),
    hasGone: () => hasGone,
  }).finally(() => process.connected && process.disconnect())
})
