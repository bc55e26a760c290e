/*
 * Opens a session of one person to guests, who come in with invitations. Most routes find the task
 * through `withTask` or `asOwner`, and whatever changes its guests or closes it ends in `changed`,
 * which raises the revision, brings the relay's entry up to date and answers with the view from
 * `tell`. Guests and invitations live inside the task. Closed tasks stay in the map, so those who
 * are in them can still read them.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import type { SharedScope } from './deviceLink'
import { type Answer, type AskedRequest, type CloudState, type Person, type Routes, refuse } from './state'

const TASKS = '/api/device-link/shared-tasks'
const MAX_GUESTS = 20

interface Guest {
  readonly memberId: string
  readonly person: Person
  readonly displayName: string
  readonly deviceIds: string[]
  /**
   * Counts the joins of this guest: 1 after the first, 2 after coming again, be it from the same
   * device or another.
   */
  version: number
}

interface SharedTask {
  readonly sharedTaskId: string
  readonly title: string
  readonly sessionId: string
  readonly hostDeviceId: string
  readonly owner: Person
  readonly guests: Map<string, Guest>
  /** Who has come with each. */
  readonly invitations: Map<string, Person | null>
  isClosed: boolean
  revision: number
}

/** Sessions that people share with others. `scopes` tells the relay who reaches whom because of that. */
export function sharedTasks(state: CloudState, scopes: Map<string, SharedScope>) {
  const tasks = new Map<string, SharedTask>()

  // Has to follow every change to guests or to `isClosed`, or the relay keeps the old picture. A
  // new task starts at revision 0 and so is first told with 1.
  function changed(task: SharedTask): Answer {
    task.revision++
    const { sharedTaskId, hostDeviceId, guests, isClosed } = task
    const members = new Map([...guests.values()].map(({ memberId, deviceIds }) => [memberId, deviceIds]))
    // Removing a guest from a closed task comes through here too, and must not bring the entry
    // back.
    if (isClosed) scopes.delete(sharedTaskId)
    else scopes.set(sharedTaskId, { hostDeviceId, members })
    return tell(task)
  }

  /** Finds the task for those who are in it; the others hear that there is none. */
  function withTask(request: AskedRequest, id: string, act: (task: SharedTask, asks: Person) => Answer): Answer {
    const asks = state.whoAsks(request)
    const task = tasks.get(id)
    if (!asks) return refuse(401, 'UNAUTHORIZED')
    const isIn = task?.owner === asks.person || [...(task?.guests.values() ?? [])].some((g) => g.person === asks.person)
    return task && isIn ? act(task, asks.person) : refuse(404, 'NOT_FOUND')
  }

  // A guest gets 403, while a stranger gets 404 from `withTask` before the owner is compared.
  const asOwner = (request: AskedRequest, id: string, act: (task: SharedTask) => Answer) =>
    withTask(request, id, (task, person) => (task.owner === person ? act(task) : refuse(403, 'FORBIDDEN')))

  const routes: Routes = {
    [`POST ${TASKS}`]: (request) => {
      const asks = state.whoAsks(request)
      if (!asks?.deviceId) return refuse(401, 'UNAUTHORIZED')
      const { sessionId, title } = request.body
      // Closed tasks do not count, so a session can be shared anew after closing. While one is
      // open, asking again returns it with its revision unchanged.
      const open = [...tasks.values()].filter(({ isClosed }) => !isClosed)
      const own = open.find((task) => task.owner === asks.person && task.sessionId === sessionId)
      if (own) return tell(own)
      const task: SharedTask = {
        ...{ sharedTaskId: randomUUID(), title: String(title), sessionId: String(sessionId), isClosed: false },
        ...{ hostDeviceId: asks.deviceId, owner: asks.person, guests: new Map(), invitations: new Map(), revision: 0 },
      }
      tasks.set(task.sharedTaskId, task)
      return changed(task)
    },
    [`POST ${TASKS}/join`]: (request) => {
      const asks = state.whoAsks(request)
      if (!asks?.deviceId) return refuse(401, 'UNAUTHORIZED')
      const { person, deviceId } = asks
      const invitation = String(request.body.invitation)
      const task = [...tasks.values()].find((one) => !one.isClosed && one.invitations.has(invitation))
      const came = task?.invitations.get(invitation)
      // Null means that nobody has come with it yet. After that it is good for that person alone,
      // and anyone else hears the same as for an unknown one.
      if (!task || (came && came !== person)) return refuse(404, 'NOT_FOUND')
      if (task.owner === person) return refuse(409, 'SHARED_TASK_SELF_JOIN')
      const known = [...task.guests.values()].find((guest) => guest.person === person)
      // Whoever was removed needs a new one.
      if (came && !known) return refuse(404, 'NOT_FOUND')
      // Only newcomers count against the limit: with 20 guests inside, a known one can still add a
      // device.
      if (!known && task.guests.size >= MAX_GUESTS) return refuse(409, 'SHARED_TASK_GUEST_LIMIT')
      const displayName = String(request.body.displayName)
      const guest = known ?? { memberId: randomUUID(), person, displayName, deviceIds: [], version: 0 }
      guest.version++
      if (!guest.deviceIds.includes(deviceId)) guest.deviceIds.push(deviceId)
      task.guests.set(guest.memberId, guest)
      // Bound to the person only after all refusals, so a failed attempt leaves the invitation
      // open.
      task.invitations.set(invitation, person)
      return changed(task)
    },
    [`GET ${TASKS}/:id`]: (request, id) => withTask(request, id, tell),
    [`POST ${TASKS}/:id/invitations`]: (request, id) =>
      asOwner(request, id, (task) => {
        const invitation = randomBytes(24).toString('base64url')
        task.invitations.set(invitation, null)
        return { body: { invitation } }
      }),
    [`POST ${TASKS}/:id/close`]: (request, id) =>
      asOwner(request, id, (task) => {
        // No route opens it again. From here on its invitations find no task.
        task.isClosed = true
        return changed(task)
      }),
    [`DELETE ${TASKS}/:id/members/:member`]: (request, id, memberId) =>
      withTask(request, id, (task, person) => {
        const guest = task.guests.get(memberId)
        // The owner may remove anyone, a guest only themselves. For an unknown member id a guest
        // therefore gets 403 and the owner 404.
        if (task.owner !== person && guest?.person !== person) return refuse(403, 'FORBIDDEN')
        if (!guest) return refuse(404, 'NOT_FOUND')
        task.guests.delete(memberId)
        return changed(task)
      }),
  }
  return { routes, tasks }
}

/**
 * Used for the owner only; guests are shown under the name they gave when they first joined.
 */
const nameOf = ({ memberships, email }: Person) => memberships[0]?.displayName ?? email

/**
 * Only reads the task. The owner is not among the guests, so the labels begin with them, with the
 * passport id in place of a member id.
 */
function tell(task: SharedTask): Answer {
  const { sharedTaskId, title, sessionId, hostDeviceId, owner, guests, isClosed, revision } = task
  const all = [...guests.values()]
  return {
    body: {
      ...{ sharedTaskId, title, sessionId, hostDeviceId, revision, ownerAccountId: owner.passportId },
      status: isClosed ? 'closed' : 'active',
      guests: all.map(({ memberId, person, deviceIds, version }) => ({
        ...{ memberId, accountId: person.passportId, deviceIds, version },
      })),
      memberLabels: [
        { memberId: owner.passportId, displayName: nameOf(owner) },
        ...all.map(({ memberId, displayName }) => ({ memberId, displayName })),
      ],
    },
  }
}
