/*
 * Runs one relay service per provider over shared settings and serves the calls of the settings
 * pages. A call checks its arguments, acts on a service or on the settings, and usually returns a
 * new snapshot of everything. Changes a service reports, and changes made through `choose`, are
 * also pushed to the owner. Routes are served before the services connect; disposal silences the
 * pushes and stops the routes before it waits for the services.
 */
import path from 'node:path'
import { isFolder } from '@marnu/host-files/places'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { hookControlChannels } from '@marnu/maker-shared/channels'
import {
  HOOK_BEHAVIORS,
  HOOK_MODES,
  HOOK_PAGES,
  HOOK_PROVIDERS,
  type HookControlSnapshot,
} from '@marnu/maker-shared/hookControl'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { HookNotConnectedError, HookPrefsTimeoutError } from '@marnu/slack-hook-protocol/errors'
import type { RelayProvider } from '@marnu/slack-hook-protocol/values'
import { requireBoolean, requireEnum, requireObject, requireString } from '../../foundation/arguments'
import { createLogger } from '../../foundation/logger'
import type { Router } from '../../foundation/router'
import { createService, type Service, type ServiceDeps } from './service'
import { aliasFor, createSettings, validateWorkspaces, withoutWorkspace } from './settings'

export interface RelayOptions extends Omit<ServiceDeps, 'provider' | 'settings' | 'address' | 'onChange' | 'log'> {
  readonly router: Pick<Router, 'serve'>
  /** The owner's folder. */
  readonly dir: string
  readonly addressOf: (provider: RelayProvider) => string
  readonly openPage: (address: string) => Promise<void>
  /** A service was switched on or off. */
  readonly onSetUp: () => void
}

/** The company's relay, through which Slack, X and the company's Telegram bot reach chosen folders. It belongs to one data owner. */
export function createHookControlManager(options: RelayOptions) {
  const { router, dir, addressOf, openPage, onSetUp, captureOwner, modelsOf } = options
  // Taken once, so pushes keep going to the owner for whom the manager was created.
  const owner = captureOwner()
  const settings = createSettings(dir)
  let isOver = false
  const services = HOOK_PROVIDERS.map((provider) =>
    createService({
      ...options,
      ...{ provider, settings, log: createLogger(`relay-${provider}`) },
      address: () => addressOf(provider),
      // `snapshot` reads `services`, which has no value until the whole `map` is done. A service
      // must therefore not report a change while it is being created, or this throws.
      onChange: () => {
        if (!isOver) owner.push(hookControlChannels.hookControl.onChanged, snapshot())
      },
    }),
  )

  function snapshot(): HookControlSnapshot {
    const { workspaces, mode, lifecycleAnnouncement } = settings.get()
    // A service without a view is left out of the list.
    const providers = services.flatMap((service) => service.view() ?? [])
    const models = Object.fromEntries(
      Object.keys(workspaces).flatMap((workspace) => {
        // The first service with a model for the folder decides, in the order of `HOOK_PROVIDERS`.
        // `setModel` gives all of them the same choice. A folder without a model, or with an agent
        // kind that isn't in `AGENT_KINDS`, gets no entry.
        const chosen = services.map(({ prefs }) => prefs.of(workspace)).find(({ model }) => model)
        const agentKind = AGENT_KINDS.find((kind) => kind === chosen?.agentKind)
        return chosen?.model && agentKind ? [[workspace, { agentKind, model: chosen.model }]] : []
      }),
    )
    return { providers, workspaces, models, mode, lifecycleAnnouncement }
  }

  const serviceOf = (value: unknown): Service => {
    const provider = requireEnum(value, HOOK_PROVIDERS, 'provider')
    // A known provider whose service has no view is answered like one out of reach, so handlers
    // get only services that pages can see.
    const found = services.find((service) => service.provider === provider && service.view())
    return found ?? throwIpcError('HOOK_NOT_CONNECTED', `${provider} has no relay here`)
  }
  // Undefined counts as failure too: a service without `binding` yields it through `?.` and ends
  // in the same error.
  const requireConnected = (isDone: boolean | undefined) => {
    if (!isDone) throwIpcError('HOOK_NOT_CONNECTED', 'the relay is out of reach')
  }
  /** What pages are told when the relay is out of reach, or silent. */
  const told = <T>(answer: Promise<T> | undefined): Promise<T | undefined> =>
    Promise.resolve(answer).catch((error) => {
      // Only these two errors get a code of their own; others pass unchanged. A missing promise,
      // from a service without the feature, resolves to undefined.
      if (error instanceof HookNotConnectedError) return throwIpcError('HOOK_NOT_CONNECTED', error.message)
      if (error instanceof HookPrefsTimeoutError) return throwIpcError('HOOK_PREFS_TIMEOUT', error.message)
      throw error
    })
  // The change has to be stored before the snapshot is taken. The caller gets the result as its
  // answer and the owner gets the same object as a push.
  const choose = (patch: Parameters<typeof settings.change>[0]): HookControlSnapshot => {
    settings.change(patch)
    const changed = snapshot()
    owner.push(hookControlChannels.hookControl.onChanged, changed)
    return changed
  }

  const stop = router.serve(hookControlChannels, {
    hookControl: {
      getSnapshot: snapshot,
      setProviderEnabled(_, provider, enabled) {
        serviceOf(provider).setEnabled(requireBoolean(enabled, 'enabled'))
        // Called after each successful switch, even when the value was the same as before.
        onSetUp()
        return snapshot()
      },
      bind(_, provider) {
        requireConnected(serviceOf(provider).binding?.start())
        return snapshot()
      },
      async openPage(_, provider, page) {
        // The page names one of `HOOK_PAGES`; the address comes from the service, so a page can't
        // hand in one of its own.
        const address = serviceOf(provider).binding?.pageToOpen(requireEnum(page, HOOK_PAGES, 'page'))
        if (address === undefined) return throwIpcError('NOT_FOUND', 'there is no page to open')
        await openPage(address)
      },
      cancelBind(_, provider) {
        serviceOf(provider).binding?.cancel()
        return snapshot()
      },
      async unbind(_, provider, accountId) {
        // Two ways to fail: `told` translates a rejection, and `requireConnected` turns a false or
        // missing result into an error.
        requireConnected(await told(serviceOf(provider).binding?.unbind(requireString(accountId, 'accountId'))))
        return snapshot()
      },
      async addWorkspace(_, folder) {
        const place = requireString(folder, 'folder', { maxLength: 4096 })
        // A relative path is turned down before the disk is asked.
        if (!path.isAbsolute(place) || !(await isFolder(place))) throwIpcError('NOT_FOUND', 'there is no such folder')
        const { workspaces } = settings.get()
        // A folder that is already listed, under whatever name, changes nothing and pushes
        // nothing. Paths are compared exactly as given.
        if (Object.values(workspaces).includes(place)) return snapshot()
        return choose({ workspaces: validateWorkspaces({ ...workspaces, [aliasFor(place, workspaces)]: place }) })
      },
      removeWorkspace: (_, name) => choose(withoutWorkspace(settings.get(), requireString(name, 'name'))),
      setDefaultWorkspace(_, provider, name) {
        // Null takes the default away; any other name has to be one of the present workspaces.
        const chosen = name === null ? undefined : requireEnum(name, Object.keys(settings.get().workspaces), 'name')
        const { provider: service } = serviceOf(provider)
        // Takes this service's entry out and keeps the rest. With `{ telegram: 'a', x: 'b' }` and
        // null for telegram, `{ x: 'b' }` is stored; with a name, the entry is put back with the
        // new value.
        const { [service]: __, ...others } = settings.get().defaultWorkspaces
        return choose({ defaultWorkspaces: chosen === undefined ? others : { ...others, [service]: chosen } })
      },
      listModels: () =>
        AGENT_KINDS.flatMap((agentKind) =>
          modelsOf(agentKind).map(({ id: model, name }) => ({ agentKind, model, name })),
        ),
      setModel(_, name, chosen) {
        const workspace = requireEnum(name, Object.keys(settings.get().workspaces), 'workspace')
        // Null clears agent kind and model together. Otherwise both are required, so a model is
        // not stored without its agent kind.
        const { agentKind, model } = chosen === null ? {} : requireObject(chosen, 'chosen')
        const patch = {
          agentKind: chosen === null ? null : requireEnum(agentKind, AGENT_KINDS, 'agentKind'),
          model: chosen === null ? null : requireString(model, 'model', { maxLength: 128 }),
        }
        // Goes to every service, even one without a view, because `snapshot` takes the first model
        // it finds among them all.
        for (const { prefs } of services) prefs.choose(workspace, patch)
        return snapshot()
      },
      async setTelegramBehavior(_, patch) {
        const given = requireObject(patch, 'patch')
        // Compared with undefined so that `false` counts as given: `{ replyQuoteDm: false }`
        // passes on just that one and leaves the others out of the patch.
        const names = HOOK_BEHAVIORS.filter((name) => given[name] !== undefined)
        await told(
          serviceOf('telegram').behavior?.set(
            Object.fromEntries(names.map((name) => [name, requireBoolean(given[name], name)])),
          ),
        )
        return snapshot()
      },
      setMode: (_, mode) => choose({ mode: requireEnum(mode, HOOK_MODES, 'mode') }),
      setLifecycleAnnouncement(_, isOn) {
        const lifecycleAnnouncement = requireBoolean(isOn, 'isOn')
        // The services get the value as an argument because the settings still hold the old one
        // here; `choose` stores it afterwards.
        for (const service of services) service.tellLifecycle(lifecycleAnnouncement)
        return choose({ lifecycleAnnouncement })
      },
    },
  })

  // Last, when `services` has its value and the routes are up, so a change reported while
  // connecting can be turned into a snapshot.
  for (const service of services) service.connect()
  return {
    async dispose(): Promise<void> {
      // Set before the services are disposed, so that what they report while closing is not
      // pushed.
      isOver = true
      stop()
      await Promise.all(services.map((service) => service.dispose()))
    },
  }
}
