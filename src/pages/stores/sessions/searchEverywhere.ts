/*
 * Searches the conversations of this computer and of the linked ones at the same time and makes
 * one list of the matches. A linked computer that is offline, fails or takes too long is replaced
 * by a title search over the rows of sessionList, with the request's filters applied here. The
 * merged matches are sorted and then cut to the limit; the other fields of the result are those of
 * this computer's own answer.
 */
import { toStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import {
  ACTIVITY_SPAN_MS,
  type ConversationMatch,
  type ConversationSearchRequest,
  type ConversationSearchResult,
} from '@marnu/maker-shared/channels'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { bridgeOfDevice, hostBridge, linkedDevices, sessionPlaces } from '../../host'
import type { LinkedComputer } from '../devices/LinkedDevices'
import { sessionList } from './sessionList'

/** What was found here doesn't wait longer for the others. */
const PATIENCE_MS = 500

/** Looks through the sessions of all computers. One that doesn't answer is looked through by the titles that are known. */
export async function searchEverywhere(request: ConversationSearchRequest): Promise<ConversationSearchResult> {
  // A folder is one of this computer.
  const { computers } = request.filters?.workingDirs ? { computers: [] } : linkedDevices.getSnapshot()
  // Started before the others and not caught: if the search here fails, the whole search does,
  // while searchThere turns another computer's failure into title matches.
  const own = hostBridge.localDb.conversations.search(request)
  if (!computers.length) return own
  const [here, ...others] = await Promise.all([own, ...computers.map((computer) => searchThere(computer, request))])
  // Title matches carry a rankScore of 0, so by rank they come after whatever scored higher. Equal
  // scores keep their order, with this computer's matches first.
  const results = [...here.results, ...others.flat()].sort(
    request.sortBy === 'newest'
      ? (a, b) => (a.session.updatedAt < b.session.updatedAt ? 1 : -1)
      : (a, b) => b.rankScore - a.rankScore,
  )
  // Cut after the merge, so that a better match from elsewhere can push out one from here.
  return { ...here, results: results.slice(0, request.limit) }
}

async function searchThere(
  { deviceId, isOnline }: LinkedComputer,
  request: ConversationSearchRequest,
): Promise<readonly ConversationMatch[]> {
  // Matches whose session the claim doesn't grant to this device are dropped.
  const isItsOwn = ({ session }: ConversationMatch) => sessionPlaces.claim(deviceId, session.id)
  const answer = isOnline
    ? bridgeOfDevice(deviceId)
        .localDb.conversations.search(request)
        .catch(() => undefined)
    : undefined
  const tooLate = new Promise<undefined>((resolve) => setTimeout(resolve, PATIENCE_MS))
  // Undefined stands for offline, failed and too late alike. An answer without matches is still an
  // answer and doesn't lead to the titles.
  const found = await (answer && Promise.race([answer, tooLate]))
  return found ? found.results.filter(isItsOwn) : findTitles(deviceId, request)
}

function findTitles(deviceId: string, request: ConversationSearchRequest): readonly ConversationMatch[] {
  const wanted = request.query.toLowerCase()
  return sessionList
    .getSnapshot()
    .rows.filter(({ id, title }) => sessionPlaces.deviceOf(id) === deviceId && title?.toLowerCase().includes(wanted))
    .filter((session) => isSearched(session, request))
    .map((session) => ({
      ...({ session, matchKind: 'title', titleMatchIndices: [], titleScore: 0 } as const),
      ...{ contentHit: null, contentHits: [], rankScore: 0 },
    }))
}

/** By the same rules as the other computer would go. */
function isSearched(
  { agentKind, status, updatedAt, lastUserSendAt }: SessionRow,
  { filters = {}, includeArchived = false }: Pick<ConversationSearchRequest, 'filters' | 'includeArchived'>,
): boolean {
  // A status in the filters outweighs includeArchived, which decides only when there is none.
  const { agentKind: agent = 'all', lastActivity = 'all' } = filters
  const wanted = filters.status ?? (includeArchived ? 'all' : 'active')
  // The later of both times counts. One that can't be parsed makes this NaN, and the comparison
  // below then leaves the session out.
  const lastAt = Math.max(...[updatedAt, lastUserSendAt ?? updatedAt].map((time) => Date.parse(time)))
  return (
    (agent === 'all' || agentKind === toStoredAgentKind(agent)) &&
    (wanted === 'all' || status === wanted) &&
    Date.now() - lastAt <= ACTIVITY_SPAN_MS[lastActivity]
  )
}
