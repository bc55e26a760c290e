/*
 * Puts the reviews together on demand and returns the command that starts one. Two events also
 * reach them: a session that stops being active has its review stopped, and a newly opened owner
 * has open reviews recovered. Both go through one guard that first looks for open reviews, so
 * neither loads this code without need. The command goes past the guard, since it may start the
 * very first review.
 */
import { reviewRunChannels } from '@marnu/maker-shared/channels'
import type { DesktopCommand } from '../sessions/desktopCommands'
import type { TurnChanges } from '../sessions/turnChanges'
import type { ReviewRuns } from '../workspace/reviewRuns'
import { hasOpenReviews } from '../workspace/reviewRuns/reviewerRows'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand, whenThere } from './onDemand'
import type { Sessions } from './sessions'

/**
 * Reviews by a second agent. They load with the first one, or when an earlier run of the app has left one open. Answers
 * the command for them.
 */
export function connectReviewRuns(
  core: Core,
  { captureOwner }: Data,
  { records, coordinator, sessionHost }: Sessions,
  turnChanges: TurnChanges,
): DesktopCommand {
  const { shell, userDataDir, accounts, router, texts, quit, log } = core
  const load = async () => {
    const [{ createReviewRuns }, { createRepositoryThread }] = await Promise.all([
      import('../workspace/reviewRuns'),
      import('../workspace/review/repositoryWorker'),
    ])
    return createReviewRuns({
      userDataDir,
      captureOwner,
      router,
      host: sessionHost,
      coordinator,
      records: records.inputRecords,
      shell,
      text: texts.t,
      worker: createRepositoryThread(shell.paths.workers),
      isShuttingDown: quit.isShuttingDown,
      readLastChanges: turnChanges.readLatest,
    })
  }
  const reviewRuns = createOnDemand(core)('review runs', reviewRunChannels, load, { ofOwner: true })
  // The look uses the owner of that moment. A rejection ends here as a warning, which is why the
  // callers may drop the promise.
  const withOpenReviews = (act: (runs: ReviewRuns) => unknown) =>
    whenThere(() => hasOpenReviews(captureOwner()), reviewRuns, act).catch((error) =>
      log.warn('open reviews were left as they are', error),
    )
  records.onStatusChanged(({ id, status }) => {
    // Any status but "active" counts as closed, "archived" among them.
    if (status !== 'active') void withOpenReviews((runs) => runs.stop(id, 'session-closed'))
  })
  accounts.onOwnerOpened(() => void withOpenReviews((runs) => runs.recover()))
  return {
    name: 'review',
    description: () => texts.t('commands.review.description'),
    // Nothing is caught here: a failed load or start reaches whoever ran the command.
    execute: async ({ sessionId, args, files }) =>
      (await reviewRuns()).startReviewRun(sessionId, { focus: args, files }),
  }
}
