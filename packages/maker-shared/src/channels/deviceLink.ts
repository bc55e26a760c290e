import type { DeviceEntry, DeviceLinkState, RemotePush, SeenComputer, SeenConversation } from '../deviceLink/devices'
import { push, request } from './define'

/** The other devices of the account, and what they let this one do. */
export const deviceLinkChannels = {
  deviceLink: {
    /** Besides, what was last seen of the other computers. Asks none of them. */
    getState: request<() => DeviceLinkState & { readonly seen: readonly SeenComputer[] }>('device-link:state'),
    onStateChanged: push<DeviceLinkState>('device-link:state-changed'),
    listDevices: request<() => { readonly devices: readonly DeviceEntry[] }>('device-link:devices:list'),
    /** Something in the list has changed: a device came, went, or has another name. */
    onDevicesChanged: push('device-link:devices-changed'),
    /** Null gives it back the name that it has itself. */
    renameDevice: request<(deviceId: string, name: string | null) => void>('device-link:devices:rename'),
    setControlEnabled: request<(deviceId: string, enabled: boolean) => DeviceLinkState>('device-link:devices:control'),
    setRemoteControlEnabled: request<(enabled: boolean) => DeviceLinkState>('device-link:remote-control:set'),
    setKeepAwake: request<(enabled: boolean) => DeviceLinkState>('device-link:keep-awake:set'),
    revokeController: request<(deviceId: string) => DeviceLinkState>('device-link:controllers:revoke'),
    restoreController: request<(deviceId: string) => DeviceLinkState>('device-link:controllers:restore'),
    /** What a page would ask of its own host, asked of another computer. Fails with that computer's own error. */
    invoke: request<(deviceId: string, channel: string, args: readonly unknown[]) => unknown>('device-link:invoke'),
    /**
     * A session that was to begin on a device isn't wanted any more. What there is of it goes as soon as the device can be
     * reached: a worktree without work in it, and a session in which nobody has written.
     */
    giveUpSession: request<(deviceId: string, sessionId: string) => void>('device-link:sessions:give-up'),
    /**
     * Has a device tell what happens: "sessions", or "session:" and an id. Once for each that wants it, until the page ends.
     * A device that is away tells as soon as it is there, and `onReadAnew` names then what was missed.
     */
    subscribe: request<(deviceId: string, topics: readonly string[]) => void>('device-link:subscribe'),
    unsubscribe: request<(deviceId: string, topics: readonly string[]) => void>('device-link:unsubscribe'),
    onRemotePush: push<RemotePush>('device-link:remote-push'),
    /** Something that the device has told was lost on its way: what is shown of these topics has to be read anew. */
    onReadAnew: push<{ readonly deviceId: string; readonly topics: readonly string[] }>('device-link:read-anew'),
    mirror: {
      /** What was last seen of a session there. Asks nobody. */
      getMessages:
        request<(deviceId: string, sessionId: string) => SeenConversation | null>('device-link:mirror:messages'),
    },
  },
}
