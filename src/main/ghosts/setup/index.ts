/*
 * Tells whether a plug-in has what it needs from the user, asks for what is lacking, and serves
 * the page on which the user gives it. An assessment is worked out anew each time, from probes
 * over the logins and the settings. When logins or the installed plug-in change, its revision goes
 * up, the window is told, and open questions are looked at again. A submit or a sign-in brings
 * back the revision that the page was drawn from, and is refused if that has fallen behind. A call
 * that waits in ensure goes on once such a change has ended its question.
 */
import {
  type GhostConnectResult,
  type GhostSetupCommand,
  type GhostSetupView,
  ghostSetupChannels,
} from '@marnu/maker-shared/channels'
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import {
  type GhostSetupAction,
  type GhostSetupAssessment,
  type GhostSetupField,
  type GhostSetupGroup,
  type GhostSetupItem,
  type KeptGhostLogin,
  nextSetupGroup,
} from '@marnu/maker-shared/ghosts/setup'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { recordOf, textOf } from '@marnu/maker-shared/records'
import { requireInteger, requireObject, requireString } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import { createStops } from '../../foundation/stops'
import type { SessionRecords } from '../../sessions'
import { clientOf, type GhostLogins, isExpired, oauthOf, parseConnectionHost } from '../logins'
import type { InstalledGhost, InstalledGhosts } from '../types'
import {
  assessRequirement,
  declaredRequirements,
  evaluateGhostSetupAssessment,
  type GhostSetupProbes,
  ghostSetupStatus,
} from './assessment'
import { createSetupQuestions, type SetupOccasion } from './questions'

export interface GhostSetupDeps {
  readonly ghosts: InstalledGhosts
  readonly logins: GhostLogins
  /** The settings that a plug-in keeps in its key-value store. */
  readonly readValues: (ghostKey: string) => unknown
  readonly onValuesChanged: (listener: (ghostKey: string) => void) => () => void
  /** What the app itself asks for before this plug-in can work, such as a model. */
  readonly hostGroups: (manifest: GhostManifest) => readonly GhostSetupGroup[] | Promise<readonly GhostSetupGroup[]>
  readonly questions: Pick<SessionRecords['questions'], 'ask' | 'dismiss'>
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
}

export interface SetupWish {
  /** Of the conversation in which the plug-in is used. */
  readonly sessionId: string | undefined
  readonly signal: AbortSignal
  /**
   * Left out, it counts as "needed": a plug-in that is ready then raises no question.
   */
  readonly occasion?: SetupOccasion
}

export type SetupOutcome =
  { readonly ok: true } | { readonly ok: false; readonly errorCode: 'GHOST_SETUP_REQUIRED'; readonly message: string }

export type GhostSetup = ReturnType<typeof createGhostSetup>

/** What plug-ins need of the user: how far that is, the questions for it, and where the windows send it to. */
export function createGhostSetup(deps: GhostSetupDeps) {
  const { ghosts, logins, readValues, onValuesChanged, hostGroups, questions, router, captureOwner } = deps
  const log = createLogger('ghosts')
  // Captured once, at creation: pushes go to this owner for as long as the set-up lives.
  const owner = captureOwner()
  const stops = createStops(log)
  // How often the logins or the manifest of a plug-in have changed since creation. No entry counts
  // as 0, so readers need the same fallback.
  const revisions = new Map<string, number>()
  // Taken before the listener below is added, so that the first change of the list is compared
  // with what was there at creation.
  let known = fingerprints(ghosts.list())

  function probesOf(ghost: InstalledGhost): GhostSetupProbes {
    // Filled at the first kv probe and shared by the rest of this set, so several settings cost
    // one read and come from the same moment. Each assessment needs a new set of probes, or it
    // would see old values.
    let values: Promise<unknown> | undefined
    return {
      secretSaved: (key) => logins.hasSecret(ghost, key),
      oauthStatus: (key) => logins.accounts.statusOf(ghost, key),
      connectionCount: (key) => logins.connectionsOf(ghost.key, key).length,
      async kvValue(key) {
        values ??= Promise.resolve(readValues(ghost.key))
        return recordOf(await values)[key]
      },
    }
  }

  // With strict, a store that can't be read makes this reject. Without it the same failure ends as
  // "required", which lets a page still be drawn. Calls that decide whether a plug-in may work
  // keep the default.
  async function assess(ghost: InstalledGhost, strict = true): Promise<GhostSetupAssessment> {
    const probes = probesOf(ghost)
    // The revision is read before the wait for the host's groups. A change during that wait leaves
    // the older number in the result, so a form drawn from it is refused instead of being taken
    // for current.
    const assessment = await evaluateGhostSetupAssessment(ghost.manifest, probes, {
      ...{ strict, revision: revisions.get(ghost.key) ?? 0, additionalGroups: await hostGroups(ghost.manifest) },
    })
    // A new sign-in is only suggested for a plug-in that is otherwise ready; while something is
    // required, the groups already ask for it.
    const suggestion = assessment.state === 'ready' && logins.accounts.findReauthSuggest(ghost)
    if (!suggestion) return assessment
    const { secretKey: key } = suggestion
    const item = await assessRequirement(ghost.manifest, { kind: 'secret', key, label: key }, probes)
    return { ...assessment, reauthSuggest: { ...suggestion, item } }
  }

  // The questions call assess without a second argument, hence strictly: a locked store must not
  // look like a missing key and raise a question.
  const asking = createSetupQuestions({ questions, assess, find: ghosts.find })

  function changed(ghostKey: string): void {
    // Raised before the window is told, so that a page which reads again on the push gets the new
    // number.
    revisions.set(ghostKey, (revisions.get(ghostKey) ?? 0) + 1)
    tell(ghostKey)
  }

  function tell(ghostKey: string): void {
    // Only the key travels; the page has to read again to learn what is different.
    owner.push(ghostSetupChannels.ghostSetup.onChanged, { ghostKey })
    if (asking.isOpen(ghostKey)) void settle(ghostKey)
  }

  const settle = (ghostKey: string) =>
    asking.settle(ghostKey).catch((error) => {
      // A failed look leaves the question open and goes no further than the log, so neither the
      // listeners nor the handlers that wait for settle fail with it.
      log.warn('the set-up of a plug-in could not be looked at', { ghostKey, error: errorText(error) })
    })

  /** Who was asked for everything anew, is asked for the rest of it. */
  async function noteUsed(ghostKey: string, actionId: string): Promise<void> {
    // The store's own change event may have ended the question by now. One asked "anew" stays open
    // until the action is noted, because the stored value alone doesn't show that it was given
    // again.
    if (!asking.isOpen(ghostKey)) return
    // Has to come before settle, which compares the noted actions with what an "anew" question
    // still wants.
    asking.noteUsed(ghostKey, actionId)
    await settle(ghostKey)
  }

  // Gathers what has to be undone at the end. The dispose of the questions is among it, so calls
  // that still wait are let go as well.
  stops.add(
    logins.onChanged(changed),
    // It writes them as often as it likes: what the user types meanwhile stays good.
    onValuesChanged((ghostKey) => {
      // Settings matter here only if the manifest requires one. Such a change is told without
      // raising the revision, so a half-filled form can still be sent. A plug-in that isn't found
      // has no requirements and is passed over.
      const { requires = [] } = ghosts.find(ghostKey)?.manifest.setup ?? {}
      if (requires.some(({ anyOf }) => anyOf.some(({ kind }) => kind === 'kv'))) tell(ghostKey)
    }),
    ghosts.onChanged((list) => {
      const before = known
      known = fingerprints(list)
      // Keys from both lists, so that removed plug-ins count too. With a and b before, and an
      // altered b and a new c after, all three are reported; an entry with the same fingerprint is
      // not.
      const keys = new Set([...before.keys(), ...known.keys()])
      for (const key of [...keys].sort()) if (before.get(key) !== known.get(key)) changed(key)
    }),
    asking.dispose,
  )

  function requireGhost(key: unknown): InstalledGhost {
    const found = ghosts.find(requireString(key, 'ghostKey', { maxLength: 200 }))
    return found ?? throwIpcError('NOT_FOUND', 'this plug-in is no longer installed')
  }

  // One item for each declared requirement, in the order of the manifest, with the logins kept for
  // it. The probes are shared, so the settings are read at most once for the whole list.
  async function itemsOf(ghost: InstalledGhost): Promise<readonly GhostSetupItem[]> {
    const probes = probesOf(ghost)
    const items = declaredRequirements(ghost.manifest).map(async (requirement): Promise<GhostSetupItem> => {
      const item = await assessRequirement(ghost.manifest, requirement, probes, false)
      return { ...item, kept: keptOf(ghost, item, requirement.key) }
    })
    return Promise.all(items)
  }

  // What the page lists under a requirement, without the secret itself: connections by label and
  // host, accounts by label, a typed key by its tail. Connections and accounts carry the id that
  // remove and setUsual take; a typed key has none, as there is just one.
  function keptOf(ghost: InstalledGhost, { kind, state }: GhostSetupItem, key: string): readonly KeptGhostLogin[] {
    if (kind === 'connection') {
      const usual = logins.usualConnectionOf(ghost.key, key)
      return logins.connectionsOf(ghost.key, key).map(({ id, host, label }) => ({
        ...{ id, name: label ? `${label} (${host})` : host, isUsual: id === usual, isExpired: false },
      }))
    }
    const oauth = oauthOf(ghost, key)
    if (!oauth) {
      // Without a key of its own it can still have one from elsewhere.
      const isTyped = state === 'satisfied' && logins.hasTyped(ghost.key, key)
      return isTyped ? [{ name: logins.readTail(ghost.key, key), isUsual: true, isExpired: false }] : []
    }
    const all = logins.loginsOf(ghost.key, key)
    const client = clientOf(oauth, all)
    return all.accounts.map((account) => ({
      ...{ id: account.id, name: account.label, isUsual: account.id === all.usualId },
      isExpired: isExpired(account, client),
      ...(account.avatarDataUrl && { avatarDataUrl: account.avatarDataUrl }),
    }))
  }

  async function view(ghost: InstalledGhost, requestId?: unknown): Promise<GhostSetupView> {
    // Both are lenient, so the page opens even where a store can't be read.
    const [assessment, items] = await Promise.all([assess(ghost, false), itemsOf(ghost)])
    // The groups are cut down to what the given question still asks for, while the status speaks
    // of the whole plug-in. Without a matching open question the full assessment is returned.
    return { assessment: asking.remainder(requestId, assessment), status: ghostSetupStatus(assessment), items }
  }

  /** The action that the page has shown, unless something has changed since. */
  async function requireAction(value: unknown) {
    // The command comes from a window, so its fields stay unknown until each is checked below.
    const given: Partial<Record<keyof GhostSetupCommand, unknown>> = requireObject(value, 'command')
    const ghost = requireGhost(given.ghostKey)
    const id = requireString(given.actionId, 'actionId', { maxLength: 256 })
    const expected = requireInteger(given.expectedRevision, 'expectedRevision', { min: 0 })
    const { assessment, items } = await view(ghost)
    // An action may come from a group that asks for something or from the list of what is kept, so
    // both are searched. The window sends only an id; the fields and their limits are taken from
    // the action found here.
    const offered = [...assessment.groups.flatMap((group) => group.items), ...items]
    const item = offered.find(({ actions }) => actions.some((one) => one.id === id))
    const action = item?.actions.find((one) => one.id === id)
    // Compared after the wait for the view, so a change during it still counts. It also precedes
    // the check for the action: an outdated page hears that something changed, not that its action
    // is unknown.
    if (expected !== (revisions.get(ghost.key) ?? 0)) {
      throwIpcError('PRECONDITION_FAILED', 'the set-up has changed meanwhile')
    }
    return item && action ? { ghost, item, action } : throwIpcError('NOT_FOUND', 'nobody asks for this')
  }

  async function submit(
    ghost: InstalledGhost,
    item: GhostSetupItem,
    values: Values,
  ): Promise<GhostSetupField['id'] | null> {
    // Cuts at the first colon only: "secret:token" gives "token", and a key with a colon in it
    // stays whole.
    const key = item.ref.slice(item.ref.indexOf(':') + 1)
    // Fields left blank are absent from the values, hence the fallbacks.
    const { value = '', host = '', name, clientId = '', clientSecret } = values
    if (item.kind === 'oauth') {
      await logins.accounts.setClient(ghost.key, key, { id: clientId, secret: clientSecret ?? null })
    } else if (item.kind === 'connection') {
      const server = parseConnectionHost(host)
      // Returned before anything is saved, so the form can mark the field and the user can correct
      // it. Other failures throw.
      if (!server) return 'host'
      await logins.saveConnection(ghost, key, { host: server, label: name ?? null, token: value })
    } else logins.saveSecret(ghost.key, key, value)
    return null
  }

  stops.add(
    router.serve(ghostSetupChannels, {
      ghostSetup: {
        async read(_caller, ghostKey, requestId) {
          // Done before the view is built, so a question that has been answered meanwhile isn't
          // drawn as open.
          const ghost = requireGhost(ghostKey)
          // What it waits for can have come from elsewhere: a login with GitHub, say.
          if (asking.isOpen(ghost.key)) await settle(ghost.key)
          return view(ghost, requestId)
        },
        async submit(_caller, command, given) {
          const { ghost, item, action } = await requireAction(command)
          const values = readValuesOf(action, given)
          const unfit = await submit(ghost, item, values)
          // Returns before the action is noted: an "anew" question must go on asking for a value
          // that wasn't stored.
          if (unfit) return { ok: false, field: unfit }
          await noteUsed(ghost.key, action.id)
          return { ok: true }
        },
        async connect(_caller, command): Promise<GhostConnectResult> {
          const { ghost, item, action } = await requireAction(command)
          if (action.kind !== 'oauth_connect') return throwIpcError('INVALID_PARAMS', 'nobody signs in there')
          const secretKey = item.ref.slice('secret:'.length)
          const result = await logins.signIn(ghost, secretKey)
          // A sign-in that was given up doesn't count as done, so the question stays open for
          // another try.
          if (result.status === 'connected') await noteUsed(ghost.key, action.id)
          return result
        },
        cancelConnect: () => logins.cancelSignIn(),
        async remove(_caller, ghostKey, ref, id) {
          const ghost = requireGhost(ghostKey)
          const [kind, key] = parseRef(ref)
          if (kind === 'connection') return logins.removeConnection(ghost.key, key, requireString(id, 'id'))
          // A typed key is removed without an id; for an account the id says which one to
          // disconnect.
          if (!oauthOf(ghost, key)) return logins.removeSecret(ghost.key, key)
          return logins.accounts.disconnect(ghost.key, key, requireString(id, 'id'))
        },
        async setUsual(_caller, ghostKey, ref, given) {
          const ghost = requireGhost(ghostKey)
          const [kind, key] = parseRef(ref)
          const id = requireString(given, 'id')
          if (kind === 'connection') return logins.setUsualConnection(ghost.key, key, id)
          return logins.accounts.setUsual(ghost.key, key, id)
        },
      },
    }),
  )

  return {
    /** Fails where it can't be told. */
    assess,
    async status(ghost: InstalledGhost) {
      return ghostSetupStatus(await assess(ghost, false))
    },
    /** Before a plug-in works for a conversation: asks there for what it needs, and waits for it. */
    async ensure(ghost: InstalledGhost, { sessionId, signal, occasion = 'needed' }: SetupWish): Promise<SetupOutcome> {
      // Without a conversation there is nobody to ask, so the strict assessment decides at once.
      // With one, this waits until the question ends, and rejects if the signal is aborted. Null
      // means that nothing is missing.
      const missing = sessionId
        ? await asking.ensure(ghost, sessionId, occasion, signal)
        : await assess(ghost).then((found) => (found.state === 'ready' ? null : found))
      if (!missing) return { ok: true }
      // Only the next group is named. One item of a group is enough, hence the "or": items
      // labelled Token and Login give "Token or Login".
      const labels = nextSetupGroup(missing)?.items.map(({ label }) => label) ?? []
      const what = labels.join(' or ') || 'something that was not given'
      const message = `${ghost.manifest.name} needs ${what} before it can work, and the user has not set it up. Do not ask for it in the conversation: keys belong in the app's own form.`
      return { ok: false, errorCode: 'GHOST_SETUP_REQUIRED', message }
    },
    dispose: stops.dispose,
  }
}

/** By key: another text once there is something else to look at. */
const fingerprints = (ghosts: readonly InstalledGhost[]): ReadonlyMap<string, string> =>
  new Map(ghosts.map(({ key, enabled, revision, manifest }) => [key, JSON.stringify([enabled, revision, manifest])]))

function parseRef(value: unknown): readonly [string, string] {
  // "secret:token" gives the kind "secret" and the key "token". "kv:region" and "secret:" don't
  // match, leave the kind empty and are refused below.
  const [, kind = '', key = ''] =
    /^(secret|connection):(.+)$/.exec(requireString(value, 'ref', { maxLength: 100 })) ?? []
  return kind ? [kind, key] : throwIpcError('INVALID_PARAMS', 'ref must name a key or a connection')
}

type Values = Partial<Record<GhostSetupField['id'], string>>

/** What was typed, without blanks around it. */
function readValuesOf(action: GhostSetupAction, given: unknown): Values {
  if (!('fields' in action)) return throwIpcError('INVALID_PARAMS', 'nothing is typed there')
  const record = requireObject(given, 'values')
  const names = action.fields.map(({ id }) => id)
  // A name that the form doesn't have is refused, not dropped, so nothing is stored in part.
  if (Object.keys(record).some((name) => !names.some((id) => id === name))) {
    throwIpcError('INVALID_PARAMS', 'values must be those of the form')
  }
  const values: Values = {}
  for (const { id, isRequired, maxLength } of action.fields) {
    const text = textOf(record[id])?.trim()
    if (isRequired && !text) throwIpcError('INVALID_PARAMS', `${id} must not be empty`)
    // Measured after trimming: "  abc " counts as 3. A text of exactly the maximum is accepted.
    if (text && text.length > maxLength) throwIpcError('INVALID_PARAMS', `${id} is too long`)
    // An optional field that was left blank gets no entry, so submit sees it as not given.
    if (text) values[id] = text
  }
  return values
}
