import type { HookBehavior, HookControlSnapshot, HookMode, HookModel, HookPage, HookProvider } from '../hookControl'
import { push, request } from './define'

/** Whether the cloud of this account has a relay. Answered without loading it. */
export const hookOfferChannels = {
  hookControl: { isOffered: request<() => boolean>('hook-control:is-offered') },
}

/** The company's relay for chats. Every answer is what holds after the change. */
export const hookControlChannels = {
  hookControl: {
    getSnapshot: request<() => HookControlSnapshot>('hook-control:get-snapshot'),
    onChanged: push<HookControlSnapshot>('hook-control:changed'),
    setProviderEnabled: request<(provider: HookProvider, enabled: boolean) => HookControlSnapshot>(
      'hook-control:set-provider-enabled',
    ),
    /** Begins to connect an account. */
    bind: request<(provider: HookProvider) => HookControlSnapshot>('hook-control:bind'),
    openPage: request<(provider: HookProvider, page: HookPage) => void>('hook-control:open-page'),
    cancelBind: request<(provider: HookProvider) => HookControlSnapshot>('hook-control:cancel-bind'),
    unbind: request<(provider: HookProvider, accountId: string) => HookControlSnapshot>('hook-control:unbind'),
    /** The relay may reach this folder from now on. */
    addWorkspace: request<(folder: string) => HookControlSnapshot>('hook-control:add-workspace'),
    removeWorkspace: request<(name: string) => HookControlSnapshot>('hook-control:remove-workspace'),
    setDefaultWorkspace: request<(provider: HookProvider, name: string | null) => HookControlSnapshot>(
      'hook-control:set-default-workspace',
    ),
    listModels: request<() => readonly HookModel[]>('hook-control:list-models'),
    /** Null: as new sessions begin. */
    setModel:
      request<(workspace: string, chosen: Pick<HookModel, 'agentKind' | 'model'> | null) => HookControlSnapshot>(
        'hook-control:set-model',
      ),
    setTelegramBehavior: request<(patch: Partial<HookBehavior>) => HookControlSnapshot>(
      'hook-control:set-telegram-behavior',
    ),
    setMode: request<(mode: HookMode) => HookControlSnapshot>('hook-control:set-mode'),
    setLifecycleAnnouncement: request<(isOn: boolean) => HookControlSnapshot>(
      'hook-control:set-lifecycle-announcement',
    ),
  },
}
