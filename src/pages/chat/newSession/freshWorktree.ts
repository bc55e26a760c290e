import type { CreateWorktreeAnswer, DetectedFolder } from '@marnu/maker-shared/channels'
import { useEffect, useRef, useState } from 'react'
import { bridgeOf, hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { ownerPreference } from '../../stores/ownerPreference'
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
  const { wanted, sources } = useStore(preference())
  const [known, setOffer] = useState<Offer>()
  const name = folder ? wanted[folder] : undefined
  const isWanted = name !== undefined
  const [making, setMaking] = useState<{ readonly sessionId: string; readonly percent: number | null }>()
  const finding = useRef<{ readonly folder: string; readonly offer: Promise<Offer | undefined> }>(undefined)
  const offer = known?.folder === folder ? known : undefined
  const source = sourceOf(offer, sources)

  useEffect(() => {
    if (!folder) return
    const search = { folder, offer: afterStart().then(() => findOffer(folder)) }
    finding.current = search
    void search.offer.then((found) => finding.current === search && setOffer(found))
  }, [folder])

  const makingId = making?.sessionId
  useEffect(() => {
    if (!makingId) return
    return bridgeOf(makingId).worktrees.onCreateProgress(({ sessionId, percent }) => {
      if (sessionId === makingId) setMaking({ sessionId, percent })
    })
  }, [makingId])

  const giveUp = (sessionId: string) => {
    bridgeOf(sessionId)
      .worktrees.discardPrecreated({ sessionId })
      .catch((failure: unknown) => {
        log.warn('a worktree without a session stays until the next start', failure)
      })
  }
  return {
    offer,
    isWanted,
    setWanted: (next) => folder && changeWanted(folder, next ? '' : undefined),
    name: name ?? '',
    setName: (next) => folder && changeWanted(folder, next),
    source,
    setSource: (branch) => offer && preference().set({ wanted, sources: { ...sources, [offer.repository]: branch } }),
    progress: making,
    async make(sessionId, workingDir) {
      const name = preference().getSnapshot().wanted[workingDir]
      const found = name !== undefined && workingDir ? await (offer ?? finding.current?.offer) : undefined
      if (found?.folder !== workingDir) return { workingDir }
      const sourceBranch = sourceOf(found, sources)
      setMaking({ sessionId, percent: null })
      try {
        const request = { sessionId, baseRepo: workingDir, name: name?.trim() || found.suggestedName, sourceBranch }
        const answer = await bridgeOf(sessionId).worktrees.create(request)
        if (!answer.ok) return { problem: problemOf(t, answer.error, sourceBranch) }
        changeWanted(workingDir, '')
        void findOffer(workingDir).then((next) => setOffer((shown) => (shown?.folder === workingDir ? next : shown)))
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

async function findOffer(folder: string): Promise<Offer | undefined> {
  const { worktrees } = hostBridge
  try {
    const { isGitRepo, hasCommits, repoRoot }: DetectedFolder = await worktrees.detectCwd(folder)
    if (!isGitRepo || !hasCommits || !repoRoot) return undefined
    const [{ branches, current, isCut }, { name }] = await Promise.all([
      worktrees.listBranches(folder),
      worktrees.suggestName(folder),
    ])
    return { folder, repository: repoRoot, branches, isCut, current: current ?? 'HEAD', suggestedName: name }
  } catch (failure) {
    // Who wants a worktree hears why there is none once it is made. The agent must not begin in the main folder instead.
    log.warn('what a new worktree can begin with is not known', failure)
    return { folder, repository: folder, branches: [], current: 'HEAD', suggestedName: 'worktree' }
  }
}

function sourceOf(offer: Offer | undefined, sources: WorktreePreference['sources']): string {
  const last = offer && sources[offer.repository]
  return last && (offer.isCut || offer.branches.includes(last)) ? last : (offer?.current ?? 'HEAD')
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
