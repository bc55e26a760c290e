import type { ProviderGroup } from '@marnu/maker-shared/channels/providers'

export interface Candidate {
  readonly providerId: string
  /** Sessions that it works for just now. */
  readonly sessions: number
  /** Of its subscription; missing where each token is paid for, or nobody knows. */
  readonly usedPercent: number | undefined
}

interface Choice {
  readonly group: Pick<ProviderGroup, 'strategy' | 'weights'>
  /** Whom the last session got. */
  readonly last: string | undefined
  /** Everybody, in the user's order; some may be passed over just now. */
  readonly order: readonly string[]
  /** At least 0 and below 1. */
  readonly random: () => number
}

/** Who serves a session that nobody has served yet. */
export function chooseMember<Member extends Candidate>(
  ready: readonly Member[],
  { group: { strategy, weights = {} }, last, order, random }: Choice,
): Member | undefined {
  switch (strategy) {
    case 'order':
      return ready[0]
    case 'round': {
      const before = last === undefined ? -1 : order.indexOf(last)
      return ready.find(({ providerId }) => order.indexOf(providerId) > before) ?? ready[0]
    }
    case 'weight': {
      const weightOf = ({ providerId }: Member) => weights[providerId] ?? 1
      let left = random() * ready.reduce((sum, member) => sum + weightOf(member), 0)
      return (
        ready.find((member) => {
          left -= weightOf(member)
          return left < 0
        }) ?? ready.at(-1)
      )
    }
    case 'least': {
      // What is left of a subscription is paid for already.
      const used = ({ usedPercent }: Member) => usedPercent ?? 100
      return ready.toSorted((a, b) => a.sessions - b.sessions || used(a) - used(b))[0]
    }
  }
}
