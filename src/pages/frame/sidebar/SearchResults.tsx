/*
 * Shows the outcome of a conversation search as one flat list that the keyboard can walk. Each
 * match is flattened into a line for its session followed by a line for each passage, and a last
 * line may tell that there is more. CursorList owns the cursor and the scrolling; opening a line
 * comes back here and is passed on as a session, a message or a request for the next results. A
 * failure or an empty outcome replaces the list with a notice.
 */
import type { ContentHit, ConversationMatch } from '@marnu/maker-shared/channels'
import { keywordRanges } from '@marnu/maker-shared/textMatches'
import { Archive } from 'lucide-react'
import { type Ref, useMemo } from 'react'
import { CursorList, type CursorListHandle } from '../../common/list/CursorList'
import { ROW_HEIGHT } from '../../common/list/useRowsInSight'
import { usesMouse } from '../../common/mouseUse'
import { sessionPlaces } from '../../host'
import type { ConversationSearchState } from '../../stores/sessions/ConversationSearch'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { AgentStatusIcon } from './AgentStatusIcon'
import { ListNotice } from './ListNotice'
import { MarkedText } from './MarkedText'
import { projectNameOf } from './projectNameOf'
import styles from './SearchResults.module.css'
import { useOpenSessionId } from './useOpenSessionId'
import { useSessionAge } from './useSessionAge'
import { usualAgent } from './usualAgent'

interface ResultItem {
  /**
   * Has to be unique in the list, since CursorList finds the line of its cursor by it.
   */
  readonly key: string
  /** Without one the line tells that there are more. */
  readonly match?: ConversationMatch
  /** Without one the line is the session's own. */
  readonly hit?: ContentHit
}

export interface SearchResultsProps {
  readonly ref: Ref<CursorListHandle>
  readonly found: ConversationSearchState
  /** The client id of the message, when it is one that was found. */
  readonly onOpen: (sessionId: string, clientId?: string, query?: string) => void
  readonly onShowNext: () => void
  readonly onLeave: () => void
  /** Given while the search is narrowed to some sessions. */
  readonly onWiden: (() => void) | undefined
}

/**
 * CursorList places lines by this number and doesn't measure them, so the styles of a passage with
 * its source line have to fit into it.
 */
const HIT_HEIGHT = 56

/** The sessions that a search has found, each with the passages that match. */
export function SearchResults({ ref, found, onOpen, onShowNext, onLeave, onWiden }: SearchResultsProps) {
  const t = useText()
  const { query, results, rest, failure } = found
  const openId = useOpenSessionId()
  // A match with two passages gives three lines. The closing line uses the value of rest as its
  // key, and is left out when rest is empty.
  const items = useMemo(() => [...results.flatMap(toItems), ...(rest ? [{ key: rest }] : [])], [results, rest])
  // Sessions of this agent go without an icon; only those that differ from it show theirs.
  const commonAgent = useMemo(() => usualAgent(results.map(({ session }) => session)), [results])
  const ageOf = useSessionAge()
  // Comes before the check for no items, so that a failed search isn't reported as one that found
  // nothing. The hooks all stand above, since they must run on each render.
  if (failure !== undefined) return <ListNotice title={t('sessionList.notSearched')} text={describeFailure(failure)} />
  if (!items.length) {
    return (
      <ListNotice
        title={t('sessionList.nothingFound')}
        text={t('sessionList.nothingFoundText')}
        actions={
          onWiden && (
            <Button size="small" onClick={onWiden}>
              {t('sessionSearch.everywhere')}
            </Button>
          )
        }
      />
    )
  }
  // The fallback 'next' only keeps the text key valid: without rest there is no line that would
  // show this label.
  const restLabel = t(`sessionList.rest.${rest ?? 'next'}`)
  const open = ({ match, hit }: ResultItem) => {
    // On a session's own line hit is missing, so it opens without a message id. The closing line
    // acts only when rest is 'next'; with another value, opening it does nothing.
    if (match) onOpen(match.session.id, hit?.clientId, query)
    else if (rest === 'next') onShowNext()
  }
  // The query as key mounts a new list for each new query, so the cursor and scroll position of
  // the old results don't carry over. More results for the same query keep them.
  return (
    <CursorList
      key={query}
      ref={ref}
      role="listbox"
      label={t('sessionList.results')}
      items={items}
      heightOf={({ hit }) => (hit ? HIT_HEIGHT : ROW_HEIGHT)}
      onOpen={open}
      keys={() => !usesMouse() && { Escape: onLeave }}
      menu={(item) => [{ label: item.match ? t('sessionList.open') : restLabel, onSelect: () => open(item) }]}
      rowProps={({ match, hit }) => ({
        role: 'option',
        'aria-selected': match !== undefined && !hit && match.session.id === openId,
      })}
    >
      {({ match, hit }) => {
        if (!match) return <span className={styles.rest}>{restLabel}</span>
        // Passages found by meaning needn't contain the words of the query, so they get no marks,
        // and their source line gets an extra note.
        return hit ? (
          <span className={styles.hit}>
            <span className={styles.passage} dir="auto">
              <MarkedText
                text={hit.snippet}
                ranges={match.matchKind === 'meaning' ? [] : keywordRanges(hit.snippet, query)}
              />
            </span>
            <span className={styles.source}>
              {[
                ageOf(hit.createdAt),
                t(hit.role === 'user' ? 'sessionList.saidByYou' : 'sessionList.saidByAgent'),
                ...(match.matchKind === 'meaning' ? [t('storage.meaning.similar')] : []),
              ].join(' · ')}
            </span>
          </span>
        ) : (
          <SessionTitle match={match} query={query} isAgentShown={match.session.agentKind !== commonAgent} />
        )
      }}
    </CursorList>
  )
}

function toItems(match: ConversationMatch): readonly ResultItem[] {
  const { id } = match.session
  // Session 's1' with passages 'a' and 'b' gives the keys 's1', 's1/a' and 's1/b'. The session id
  // in front keeps passages of different sessions apart.
  return [{ key: id, match }, ...match.contentHits.map((hit) => ({ key: `${id}/${hit.clientId}`, match, hit }))]
}

interface SessionTitleProps {
  readonly match: ConversationMatch
  readonly query: string
  readonly isAgentShown: boolean
}

function SessionTitle({ match, query, isAgentShown }: SessionTitleProps) {
  const t = useText()
  const { matchKind } = match
  const { title, agentKind, status } = match.session
  // Whole keywords are preferred; the single letters below are used only when the title contains
  // none. Indices 0 and 4 become the ranges 0 to 1 and 4 to 5. MarkedText relies on their order,
  // so the indices have to ascend without repeats.
  const words = keywordRanges(title ?? '', query)
  // Found by the beginnings of its words.
  const letters = match.titleMatchIndices.map((start) => ({ start, end: start + 1 }))
  return (
    <span className={styles.session}>
      {isAgentShown && <AgentStatusIcon agentKind={agentKind} />}
      <span className={styles.title} dir="auto">
        {title ? <MarkedText text={title} ranges={words.length ? words : letters} /> : t('sessionList.untitled')}
      </span>
      {(matchKind === 'project' || sessionPlaces.deviceOf(match.session.id)) && (
        <span className={styles.project}>{projectNameOf(match.session)}</span>
      )}
      {status === 'archived' && (
        <Archive size={13} role="img" aria-label={t('sessionList.isArchived')} className={styles.archived} />
      )}
    </span>
  )
}
