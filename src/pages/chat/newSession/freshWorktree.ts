import type { CreateWorktreeAnswer, DetectedFolder } from '@marnu/maker-shared/channels'
import { useEffect, useRef, useState } from 'react'
import { bridgeOf, bridgeOfDevice, followSession, hostBridge, linkedDevices, sessionPlaces } from '../../host'
import { createPageLogger } from '../../log'
import { useComputerInView } from '../../stores/devices/ComputerInView'
import { ownerPreference } from '../../stores/ownerPreference'
import { beginsElsewhere } from '../../stores/sessions'
import { describeFailure, useText } from '../../texts'
import { useStore } from '../../ui/useStore'

const log = createPageLogger('renderer/new-session')

interface WorktreePreference {
  /** Where the next session gets a worktree, by the chosen folder, with the name that was typed for its branch. */
  readonly wanted: Readonly<Record<string, string>>
  /** By repository: the branch at which the last worktree began. */
  readonly sources: Readonly<Record<string, string>>
}

const preference = ownerPreference('newSessionWorktree', (stored): WorktreePreference => {
  const { wanted, sources } = (stored ?? {}) as Partial<Record<keyof WorktreePreference, unknown>>
  return { wanted: readTexts(wanted), sources: readTexts(sources) }
})

function readTexts(stored: unknown): Readonly<Record<string, string>> {
  const entries = typeof stored === 'object' && stored ? Object.entries(stored) : []
  return Object.fromEntries(entries.filter(([, text]) => typeof text === 'string'))
}

function changeWanted(folder: string, name: string | undefined): void {
  const { wanted, sources } = preference().getSnapshot()
  const { [folder]: _, ...others } = wanted
  preference().set({ wanted: name === undefined ? others : { ...others, [folder]: name }, sources })
}

/** What a repository offers a new worktree. */
interface Offer {
  readonly folder: string
  /** On which other computer, if not on this one. */
  readonly computer: string | undefined
  readonly repository: string
  readonly branches: readonly string[]
  /** There are more branches, which the user can type. */
  readonly isCut?: boolean | undefined
  readonly current: string
  readonly suggestedName: string
}

export interface FreshWorktree {
  /** Undefined where no worktree can begin. */
  readonly offer: Offer | undefined
  readonly isWanted: boolean
  setWanted(isWanted: boolean): void
  readonly name: string
  setName(name: string): void
  readonly source: string
  setSource(branch: string): void
  /** While one is being made: how much of its files is written, null until that is known. */
  readonly progress: { readonly percent: number | null } | undefined
  /** Makes the worktree if the user wants one; answers where the session works, or why there is none. */
  make(sessionId: string, folder: string): Promise<{ readonly workingDir: string } | { readonly problem: string }>
  cancel(): void
  /** The session could not be made after all. */
  giveUp(sessionId: string): void
}

/** The worktree that the next session may get, for the folder that is chosen. */
export function useFreshWorktree(folder: string | undefined): FreshWorktree {
  const t = useText()
  const computer = useComputerInView()
  /** Two computers can have a folder of the same name. */
  const keyOf = (name: string) => (name && computer ? `${computer} ${name}` : name)
  const key = keyOf(folder ?? '')
  const { wanted, sources } = useStore(preference())
  const [known, setOffer] = useState<Offer>()
  const name = key ? wanted[key] : undefined
  const isWanted = name !== undefined
  const [making, setMaking] = useState<{ readonly sessionId: string; readonly percent: number | null }>()
  const finding = useRef<{ readonly folder: string; readonly offer: Promise<Offer | undefined> }>(undefined)
  const offer = known?.folder === folder && known?.computer === computer ? known : undefined
  const source = sourceOf(offer, offer && sources[keyOf(offer.repository)])

  const isReachable = useStore(linkedDevices, () => !computer || linkedDevices.isOnline(computer))
  useEffect(() => {
    if (!folder || !isReachable) return
    const search = { folder, offer: afterStart().then(() => findOffer(folder, computer)) }
    finding.current = search
    void search.offer.then((found) => finding.current === search && setOffer(found))
  }, [folder, computer, isReachable])

  const makingId = making?.sessionId
  useEffect(() => {
    if (!makingId) return
    const stop = bridgeOf(makingId).worktrees.onCreateProgress(({ sessionId, percent }) => {
      if (sessionId === makingId) setMaking({ sessionId, percent })
    })
    const unfollow = followSession(makingId, () => {})
    return () => {
      stop()
      unfollow?.()
    }
  }, [makingId])

  const giveUp = (sessionId: string) => {
    const deviceId = sessionPlaces.deviceOf(sessionId)
    beginsElsewhere.takeBack(sessionId)
    const giving = deviceId
      ? hostBridge.deviceLink.giveUpSession(deviceId, sessionId)
      : bridgeOf(sessionId).worktrees.discardPrecreated({ sessionId })
    giving.catch((failure: unknown) => {
      log.warn('a worktree without a session stays until the next start', failure)
    })
  }
  return {
    offer,
    isWanted,
    setWanted: (next) => key && changeWanted(key, next ? '' : undefined),
    name: name ?? '',
    setName: (next) => key && changeWanted(key, next),
    source,
    setSource: (branch) =>
      offer && preference().set({ wanted, sources: { ...sources, [keyOf(offer.repository)]: branch } }),
    progress: making,
    async make(sessionId, workingDir) {
      const name = preference().getSnapshot().wanted[keyOf(workingDir)]
      const found = name !== undefined && workingDir ? await (offer ?? finding.current?.offer) : undefined
      if (found?.folder !== workingDir) return { workingDir }
      const sourceBranch = sourceOf(found, sources[keyOf(found.repository)])
      setMaking({ sessionId, percent: null })
      try {
        const request = { sessionId, baseRepo: workingDir, name: name?.trim() || found.suggestedName, sourceBranch }
        const answer = await beginsElsewhere.insist(sessionId, () => bridgeOf(sessionId).worktrees.create(request))
        if (!answer.ok) return { problem: problemOf(t, answer.error, sourceBranch) }
        changeWanted(keyOf(workingDir), '')
        void findOffer(workingDir, computer).then((next) =>
          setOffer((shown) => (shown?.folder === workingDir ? next : shown)),
        )
        return { workingDir: answer.meta.workingDir }
      } catch (failure) {
        return { problem: describeFailure(failure) }
      } finally {
        setMaking(undefined)
      }
    },
    cancel: () => makingId && giveUp(makingId),
    giveUp,
  }
}

/** The first view of the app appears before anybody asks git. */
const afterStart = () => {
  start ??= new Promise((resolve) => setTimeout(resolve, 1000))
  return start
}
let start: Promise<void> | undefined

async function findOffer(folder: string, computer: string | undefined): Promise<Offer | undefined> {
  const { worktrees } = computer ? bridgeOfDevice(computer) : hostBridge
  try {
    const { isGitRepo, hasCommits, repoRoot }: DetectedFolder = await worktrees.detectCwd(folder)
    if (!isGitRepo || !hasCommits || !repoRoot) return undefined
    const [{ branches, current, isCut }, { name }] = await Promise.all([
      worktrees.listBranches(folder),
      worktrees.suggestName(folder),
    ])
    return { folder, computer, repository: repoRoot, branches, isCut, current: current ?? 'HEAD', suggestedName: name }
  } catch (failure) {
    // Who wants a worktree hears why there is none once it is made. The agent must not begin in the main folder instead.
    log.warn('what a new worktree can begin with is not known', failure)
    return { folder, computer, repository: folder, branches: [], current: 'HEAD', suggestedName: 'worktree' }
  }
}

function sourceOf(offer: Offer | undefined, last: string | undefined): string {
  return offer && last && (offer.isCut || offer.branches.includes(last)) ? last : (offer?.current ?? 'HEAD')
}

type Failure = Extract<CreateWorktreeAnswer, { ok: false }>['error']

function problemOf(t: ReturnType<typeof useText>, { kind, message }: Failure, branch: string): string {
  switch (kind) {
    case 'cancelled':
      return t('newSession.worktree.cancelled')
    case 'no-commits':
      return t('newSession.worktree.noCommits')
    case 'unknown-branch':
      return t('newSession.worktree.unknownBranch', { branch })
    case 'invalid-name':
      return t('newSession.worktree.invalidName')
    case 'namespace-taken':
      return t('newSession.worktree.namespaceTaken')
    default:
      return t('newSession.worktree.failed', { message })
  }
}
