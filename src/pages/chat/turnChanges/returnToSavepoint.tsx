/*
 * Leads from a preview through a question to the order that changes the files. A preview that
 * finds no savepoint, or nothing to do, ends with a notice before anything is asked. The order
 * sends back the commit and seen values of that preview, and its result holds the same pair for
 * the way back, so undoing is a second order.
 */
import type { SavepointPreview, SavepointReturn } from '@marnu/maker-shared/channels'
import { FileNames } from '../../common/FileNames'
import { showFailure, tellFailure } from '../../common/tellFailure'
import { bridgeOf } from '../../host'
import { translate, useText } from '../../texts'
import { confirm } from '../../ui/confirm'
import { notices } from '../../ui/notices'
import { ReadingEnd } from '../../ui/ReadingEnd'
import styles from './savepoints.module.css'

/** Gives the files back what they held before the turn that this message began, once the user has seen which. */
export async function returnToSavepoint(sessionId: string, clientId: string): Promise<void> {
  await tellFailure(async () => {
    const found = await bridgeOf(sessionId).savepoints.preview({ sessionId, clientId })
    if (found.kind === 'none') return void notices.warning(translate(`savepoint.problem.${found.reason}`))
    if (isSame(found)) return void notices.info(translate('savepoint.same'))
    const isSure = await confirm({
      title: translate('savepoint.title'),
      description: <ReturnedFiles plan={found} />,
      confirmText: translate('savepoint.confirm'),
      mustBeRead: true,
    })
    // The pair comes from the preview that the user has just confirmed; it is not fetched again.
    if (isSure) await order(sessionId, found, translate('savepoint.done'), true)
  })
}

/**
 * Serves both the return and its undoing; done is the notice for success.
 */
async function order(
  sessionId: string,
  { commit, seen }: Pick<SavepointReturn, 'commit' | 'seen'>,
  done: string,
  offersUndo: boolean,
): Promise<void> {
  const result = await bridgeOf(sessionId).savepoints.returnTo({ sessionId, commit, seen })
  if (result.kind === 'refused') return void notices.error(translate(`savepoint.problem.${result.reason}`))
  // Passes false, so the notice after undoing offers no further undo and the chain ends there.
  const undo = () => {
    // Runs on a later click, when the tellFailure around the first order is already over, so it
    // needs its own catch.
    order(sessionId, result.undo, translate('savepoint.undone'), false).catch(showFailure)
  }
  notices.success(done, offersUndo ? { label: translate('savepoint.undo'), onSelect: undo } : undefined)
}

type Found = Extract<SavepointPreview, { kind: 'found' }>

/**
 * Files that stay count as well: 0 restored, 0 removed and 2 staying is not the same, and the user
 * gets to see those 2.
 */
const isSame = (found: Found) => found.restored.length + found.removed.length + found.staying.length === 0

function ReturnedFiles({ plan }: { readonly plan: Found }) {
  const t = useText()
  // Empty parts are left out, the others keep this order.
  const parts = (['restored', 'removed', 'staying'] as const).filter((part) => plan[part].length > 0)
  return (
    <div className={styles.plan}>
      <span>{t('savepoint.text')}</span>
      {plan.turns.length > 0 && (
        <span className={styles.part}>
          <span>{t('savepoint.turns')}</span>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long list is read with the arrow keys. */}
          <span tabIndex={0} className={styles.turns}>
            {plan.turns.map((label, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes, and two turns can say the same
              <bdi key={index}>{label}</bdi>
            ))}
            <ReadingEnd />
          </span>
        </span>
      )}
      {parts.map((part) => (
        <div key={part} className={styles.part}>
          <span>{t(`savepoint.${part}`, { count: plan[part].length })}</span>
          <FileNames files={plan[part]} />
        </div>
      ))}
    </div>
  )
}
