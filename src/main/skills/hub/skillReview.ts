import type { HubReview } from '@marnu/maker-shared/channels'

/** The words that hubs have for it. All others say that nothing holds a version up. */
const WORDS: Readonly<Record<HubReview, readonly string[]>> = {
  pending: ['pending', 'machine_reviewing'],
  scanning: ['scanning'],
  quarantine: ['quarantine', 'warning', 'warn', 'manual_reviewing'],
  rejected: ['rejected', 'failed', 'fail', 'blocked'],
}

/** How the newest version of a skill stands. One that waits goes before what others have already. */
export function reviewOf(
  status: string | undefined,
  pending?: { readonly version: string; readonly status: string },
): HubReview | undefined {
  return (pending && readReview(pending.status)) ?? readReview(status) ?? (pending && 'pending')
}

function readReview(status = ''): HubReview | undefined {
  const said = status.trim().toLowerCase()
  return (Object.keys(WORDS) as HubReview[]).find((review) => WORDS[review].includes(said))
}
