import type { DataOwnerPushStamp } from '@marnu/maker-shared/owner'
import { appSession } from './stores/appSession'

type Listener = (payload: unknown, stamp?: DataOwnerPushStamp) => void
type Subscribe = (listener: Listener) => () => void

/** The same members. What the host tells of another data owner's data than the page shows reaches no listener. */
export function ownPushesOf<Members extends object>(members: Members): Members {
  const own = Object.entries(members).map(([name, member]: [string, unknown]) => {
    if (typeof member === 'object' && member !== null && !Array.isArray(member)) return [name, ownPushesOf(member)]
    // Pushes, and nothing else, are named like this.
    return [name, typeof member === 'function' && /^on[A-Z]/.test(name) ? ownPushes(member as Subscribe) : member]
  })
  return Object.fromEntries(own) as Members
}

const ownPushes =
  (subscribe: Subscribe): Subscribe =>
  (listener) =>
    subscribe((payload, stamp) => {
      const { dataOwnerId = null, dataOwnerRecoveryEpoch } = appSession.getSnapshot()
      // An owner who has come back has had another stay before, whose news is old.
      const isOwn = stamp?.dataOwnerId === dataOwnerId && stamp.ownerGeneration >= dataOwnerRecoveryEpoch
      if (!stamp || isOwn) listener(payload, stamp)
    })
