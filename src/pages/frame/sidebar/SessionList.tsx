/*
 * Puts the search field of the sidebar above one of three views: the results while the matches
 * carry a query, else the archived sessions if they are asked for, else the tag filter and the
 * active sessions. Typed query, scope and the switch for the archive live together in the store
 * shownList, while the results come from the search store. Enter and arrow down search again and
 * wait for the answer before they act on it. The results and the active sessions are given the
 * same list handle, so the focus can be sent to whichever of them stands there.
 */
import { type RefObject, useEffect, useRef } from 'react'
import { flushSync } from 'react-dom'
import type { CursorListHandle } from '../../common/list/CursorList'
import { useOpenMessage } from '../../common/useOpenMessage'
import { type SearchScope, WHOLE_SCOPE } from '../../stores/sessions/ConversationSearch'
import { archivedSessions, sessionList } from '../../stores/sessions/sessionList'
import { useText } from '../../texts'
import { useStore } from '../../ui/useStore'
import { showFoundWords } from '../findInPage/foundWords'
import { ArchivedSessions } from './ArchivedSessions'
import { arrangement } from './arrangement'
import { NoSessions, NotLoaded } from './ListNotice'
import { focusSearchField, isInSearchField, SearchField } from './SearchField'
import { SearchResults } from './SearchResults'
import { SearchScopeChips, SearchScopeMenu } from './SearchScopeMenu'
import styles from './SessionList.module.css'
import { SessionTree } from './SessionTree'
import { endSearch, conversationSearch as search, shownList } from './shownList'
import { TagEditor } from './TagEditor'
import { TagFilterBar } from './TagFilterBar'
import { useMatchesByMeaning } from './useMatchesByMeaning'
import { useOpenSessionId } from './useOpenSessionId'
import { ViewMenu } from './ViewMenu'

/** The sessions of this computer: those the user works with, the archived ones, or what a search has found. */
export function SessionList() {
  const { query, scope, isArchiveShown } = useStore(shownList)
  // The view below goes by the query of these matches, whereas the menu inside the field goes by
  // the typed one.
  const found = useMatchesByMeaning(useStore(search), scope)
  const list = useRef<CursorListHandle>(null)
  const open = useOpenMessage()
  const openMessage = (sessionId: string, clientId?: string, query?: string) =>
    open(sessionId, clientId, query ? (...place) => showFoundWords(...place, query) : undefined)
  const openId = useOpenSessionId()
  // Whoever goes on to another session wants to see it in the list.
  useEffect(() => {
    // Read from the snapshot and not subscribed to: only another open session may close the
    // archive, not a change in the archived rows. An archived session leaves the view as it is.
    const isArchived = archivedSessions.getSnapshot().rows.some(({ id }) => id === openId)
    if (openId && !isArchived) shownList.change({ isArchiveShown: false })
  }, [openId])

  const isNarrowed = Object.keys(scope.filters).length > 0
  const changeScope = (next: SearchScope) => {
    shownList.change({ scope: next })
    // The new scope is handed over directly, because `scope` in this render is still the old one.
    void search.search(query, next)
    focusSearchField()
  }
  const leaveSearch = () => {
    endSearch()
    focusSearchField()
  }
  const openBest = async () => {
    // Who types fast is ahead of the results.
    await search.search(query, scope)
    // Taken from the store after the wait, since `found` here belongs to the render in which the
    // key was pressed.
    const [best] = search.getSnapshot().results
    // Only a match in the content names a message to go to; other kinds open the session as such.
    // Without results nothing happens.
    if (best) openMessage(best.session.id, best.matchKind === 'content' ? best.contentHit?.clientId : undefined, query)
  }
  const enterList = async () => {
    // What still stands there may be the answer to an earlier search.
    if (query) await search.search(query, scope)
    // Renders what is still pending, so that `list` points to the view that belongs to the
    // finished search.
    flushSync(() => {})
    // The user may have gone elsewhere during the wait, and the focus must not be pulled away from
    // there.
    if (isInSearchField()) list.current?.focus()
  }
  const keys: Readonly<Record<string, () => void>> = {
    Enter: () => void openBest(),
    Escape: leaveSearch,
  }

  return (
    <>
      <SearchField
        value={query}
        onValueChange={(typed) => shownList.change({ query: typed })}
        onSearch={(typed) => {
          void search.search(typed, scope)
          // Emptying the field drops the filters as well, so the next search starts from the whole
          // scope.
          if (!typed) shownList.change({ scope: WHOLE_SCOPE })
        }}
        onKeyDown={(event) => {
          // Arrow down works without a query, too. Enter and Escape need one: with an empty field
          // `act` is falsy, and the key keeps its usual effect.
          const act = event.key === 'ArrowDown' ? () => void enterList() : query && keys[event.key]
          if (!act) return
          event.preventDefault()
          act()
        }}
      >
        {query ? <SearchScopeMenu scope={scope} onChange={changeScope} /> : !isArchiveShown && <ViewMenu />}
      </SearchField>
      {isNarrowed && <SearchScopeChips scope={scope} onChange={changeScope} />}
      <div className={styles.view}>
        {found.query ? (
          <SearchResults
            ref={list}
            found={found}
            onOpen={openMessage}
            onShowNext={search.showNext}
            onLeave={leaveSearch}
            onWiden={isNarrowed ? () => changeScope(WHOLE_SCOPE) : undefined}
          />
        ) : isArchiveShown ? (
          <ArchivedSessions
            onClose={() => {
              // The archive does not take the list handle. Only once the active sessions are
              // rendered can there be a list to focus, hence the flush before the next line.
              flushSync(() => shownList.change({ isArchiveShown: false }))
              list.current?.focus()
            }}
          />
        ) : (
          <>
            <TagFilterBar />
            <ActiveSessions list={list} />
          </>
        )}
      </div>
      <TagEditor />
    </>
  )
}

function ActiveSessions({ list }: { readonly list: RefObject<CursorListHandle | null> }) {
  const t = useText()
  const { rows, isLoaded, isCut, failure } = useStore(sessionList)
  const isArranged = useStore(arrangement, (state) => state.isLoaded)
  const hasProjects = useStore(arrangement, (state) => state.registeredProjectKeys.length > 0)
  // It would stand in another order for a moment.
  if ((rows.length || isLoaded) && !isArranged) return null
  // Rows come before a failure, so a list that is already there stays when loading fails.
  // Registered projects are worth a tree even without any session, but only after loading has
  // ended.
  if (rows.length || (isLoaded && hasProjects)) {
    return (
      <>
        <SessionTree list={list} rows={rows} />
        {isCut && <p className={styles.cut}>{t('sessionList.olderBySearch')}</p>}
      </>
    )
  }
  if (failure !== undefined) return <NotLoaded failure={failure} onRetry={() => void sessionList.load()} />
  // Before the first load ends, without rows or failure, this is false and nothing is drawn.
  return isLoaded && <NoSessions />
}
