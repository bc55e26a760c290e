/*
 * Lets the user open a session file, or find past conversations and import a choice of them.
 * ImportSettings shows how the scan stands and renders Choice once there are candidates. Choice
 * holds the filter and the chosen keys, narrows the candidates, groups them for the tree and
 * passes the chosen keys to view.start. ImportBar then follows progress and result from the same
 * view, which usePastSessions provides, so scan, run and outcome have one source.
 */
import { MessagesSquare, SearchX } from 'lucide-react'
import { useDeferredValue, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import type { CursorListHandle } from '../../common/list/CursorList'
import { sessionPath } from '../../common/places'
import { pickSessionFile } from '../../common/sessionFiles/sessionFiles'
import { useFileDrop } from '../../common/useFileDrop'
import { useText } from '../../texts'
import { BusyNote } from '../../ui/BusyNote'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import { TextInput } from '../../ui/Field'
import { notices } from '../../ui/notices'
import unseen from '../../ui/unseen.module.css'
import { ConversationTree } from './ConversationTree'
import { ImportFilters } from './ImportFilters'
import { ImportScanSummary } from './ImportScanSummary'
import styles from './import.module.css'
import { canBeImported, filterCandidates, groupImportCandidates, NO_FILTER } from './importCandidates'
import { useImportModels } from './useImportModels'
import { type PastSessionsView, usePastSessions } from './usePastSessions'

/** Brings conversations here that the user had with the agents in a terminal. */
export function ImportSettings() {
  const t = useText()
  const view = usePastSessions()
  const { scan, isReading, failure, read } = view
  const place = useRef<HTMLDivElement>(null)
  useFileDrop(place, () => notices.warning(t('ipcError.SHARE_FILE_INVALID')))
  // Shared by the failed and the empty state. The empty one is held back while there is a failure,
  // so the button appears only once.
  const refresh = (
    <Button busy={isReading} onClick={() => void read()}>
      {t('settings.sessionImport.refresh')}
    </Button>
  )
  // These parts are not all exclusive: a failure stands above the list if the view still has a
  // scan, and the large busy note is for a first reading only, when there is no scan to look at.
  return (
    <>
      <div ref={place} className={styles.file}>
        <p className={styles.intro}>{t('sessionFiles.openText')}</p>
        <Button onClick={() => void pickSessionFile()}>{t('sessionFiles.pick')}</Button>
      </div>
      <p className={styles.intro}>{t('settings.sessionImport.text')}</p>
      <p role="status" className={unseen.unseen}>
        {isReading
          ? t('settings.sessionImport.reading')
          : scan && t('settings.sessionImport.found', { count: scan.candidates.length })}
      </p>
      {!scan && isReading && <BusyNote>{t('settings.sessionImport.reading')}</BusyNote>}
      {failure && (
        <div role="alert">
          <EmptyState compact title={t('settings.sessionImport.notRead')} text={failure} actions={refresh} />
        </div>
      )}
      {scan && !scan.candidates.length && !failure && (
        <EmptyState
          icon={<MessagesSquare size={28} />}
          title={t('settings.sessionImport.empty')}
          text={t('settings.sessionImport.emptyText')}
          actions={refresh}
        />
      )}
      {scan && scan.candidates.length > 0 && <Choice view={view} scan={scan} />}
    </>
  )
}

/**
 * Filter and choice live as long as this component. If a scan comes back without candidates, it is
 * unmounted and both are lost.
 */
function Choice({
  view,
  scan,
}: {
  readonly view: PastSessionsView
  /**
   * The parent has checked the scan already; passing it separately from the view spares null
   * checks here.
   */
  readonly scan: NonNullable<PastSessionsView['scan']>
}) {
  const t = useText()
  const navigate = useNavigate()
  const models = useImportModels()
  const [filter, setFilter] = useState(NO_FILTER)
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set())
  const tree = useRef<CursorListHandle>(null)
  // Typing updates the field from filter at once, while the list follows with the deferred value,
  // so a long list does not hold up the input.
  const wanted = useDeferredValue(filter)
  const shown = useMemo(() => filterCandidates(scan.candidates, wanted), [scan, wanted])
  const groups = useMemo(() => groupImportCandidates(shown), [shown])
  // What has been imported meanwhile is not chosen any more.
  const keys = scan.candidates.filter((one) => chosen.has(one.key) && canBeImported(one)).map(({ key }) => key)
  // Only what the filter shows now is offered to "select all", unlike the chosen keys above, which
  // are taken from all candidates. A choice hidden by the filter therefore stays chosen, is
  // counted and gets imported.
  const offered = shown.filter(canBeImported).map(({ key }) => key)
  // Starts from keys and not from chosen, so what has been imported meanwhile drops out of the
  // state too. With a and b chosen, adding b and c gives a, b, c; removing b and c leaves a.
  const choose = (some: readonly string[], isChosen: boolean) => {
    const changed = new Set(some)
    const others = keys.filter((key) => !changed.has(key))
    setChosen(new Set(isChosen ? [...others, ...some] : others))
  }
  return (
    <>
      <ImportScanSummary scan={scan} />
      <div className={styles.finding}>
        <TextInput
          type="search"
          aria-label={t('settings.sessionImport.search')}
          placeholder={t('settings.sessionImport.search')}
          value={filter.query}
          onValueChange={(query) => setFilter({ ...filter, query })}
        />
        <ImportFilters
          source={filter.source}
          placement={filter.placement}
          onSourceChange={(source) => setFilter({ ...filter, source })}
          onPlacementChange={(placement) => setFilter({ ...filter, placement })}
        />
      </div>
      {groups.length ? (
        <ConversationTree
          ref={tree}
          groups={groups}
          chosen={new Set(keys)}
          onChoose={choose}
          onOpen={(sessionId) => void navigate(sessionPath(sessionId))}
        />
      ) : (
        <EmptyState
          icon={<SearchX size={28} />}
          title={t('settings.sessionImport.nothingFound')}
          text={t('settings.sessionImport.nothingFoundText')}
          actions={<Button onClick={() => setFilter(NO_FILTER)}>{t('settings.sessionImport.showAll')}</Button>}
        />
      )}
      <ImportBar
        view={view}
        count={keys.length}
        onStart={() => void view.start({ keys, models })}
        onDone={() => tree.current?.focus()}
        selectAll={offered.some((key) => !chosen.has(key)) ? () => choose(offered, true) : undefined}
      />
    </>
  )
}

/**
 * The parent decides what there is to do: count is the number of chosen keys that can still be
 * imported, not the number of visible rows.
 */
interface ImportBarProps {
  readonly view: PastSessionsView
  readonly count: number
  readonly onStart: () => void
  /** The button has the focus, and nothing is left for it to do. */
  readonly onDone: () => void
  /** Missing when nothing is left to choose. */
  readonly selectAll: (() => void) | undefined
}

/** One button begins the import and stops it, so that it keeps the focus. */
function ImportBar({ view, count, onStart, onDone, selectAll }: ImportBarProps) {
  const t = useText()
  const { progress, result, stop } = view
  // The defaults only let the names be read without a progress; the figures are shown during a run
  // alone. With done 2 of 5 the text says 3, the one in work, and min keeps it at 5 when all are
  // done. The bar adds part, so 2 and 0.5 stand at 2.5.
  const { total = 0, done = 0, part = 0, title = '' } = progress ?? {}
  const button = useRef<HTMLButtonElement>(null)
  // Idle means no run and nothing chosen, which is just when the button is disabled. During a run
  // it stays usable even if count falls to 0, because it must be able to stop.
  const isIdle = !progress && !count
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the button goes out of use.
  useLayoutEffect(() => {
    // A layout effect runs before the next paint, while the button just disabled can still be the
    // active element. Waiting longer could lose the focus. If the focus is elsewhere it is left
    // there.
    if (isIdle && document.activeElement === button.current) onDone()
  }, [isIdle])
  return (
    <div className={styles.bar}>
      <div className={styles.outcome}>
        {progress ? (
          <>
            <p className={styles.current}>
              {t('settings.sessionImport.progress', { index: Math.min(done + 1, total), count: total, title })}
            </p>
            <progress aria-label={t('settings.sessionImport.start')} max={total} value={done + part} />
          </>
        ) : (
          <Outcome result={result} />
        )}
      </div>
      {!progress && (
        <Button variant="quiet" disabled={!selectAll} onClick={selectAll}>
          {t('settings.sessionImport.selectAll')}
        </Button>
      )}
      <Button
        variant={progress ? 'secondary' : 'primary'}
        ref={button}
        disabled={isIdle}
        // The second click of a double one must not stop what the first has begun.
        onClick={progress ? ({ detail }) => detail < 2 && stop() : onStart}
      >
        {progress
          ? t('settings.sessionImport.stop')
          : count
            ? t('settings.sessionImport.startChosen', { count })
            : t('settings.sessionImport.start')}
      </Button>
    </div>
  )
}

function Outcome({ result }: Pick<PastSessionsView, 'result'>) {
  const t = useText()
  // New and updated conversations are told as one number: 3 inserted and 2 updated give 5. A
  // stopped run reports what it got done, and failed ones are counted in a message of their own.
  const count = result ? result.inserted + result.updated : 0
  return (
    <>
      <p role="status">{result && t(`settings.sessionImport.${result.isCancelled ? 'stopped' : 'done'}`, { count })}</p>
      {result && result.failed.length > 0 && (
        <p role="alert" className={styles.failed}>
          {t('settings.sessionImport.failed', { count: result.failed.length })}
        </p>
      )}
    </>
  )
}
