import type {
  ImBehavior,
  ImBot,
  ImChannel,
  ImDefaultSettings,
  ImDefaultSettingsDocument,
  ImGroup,
  ImNotices,
  ImSessionChat,
  RunNewsPlaces,
} from '../im'
import { push, request } from './define'

/** Bots of chat apps, through which the user writes to agents from elsewhere. */
export const imChannels = {
  im: {
    list: request<() => readonly ImBot[]>('im:list'),
    onChanged: push<ImBot>('im:changed'),
    /** Keeps the credentials and connects. Fails with what the user can do about it. */
    setUp: request<(channel: ImChannel, credentials: Readonly<Record<string, string>>) => ImBot>('im:set-up'),
    setOnline: request<(channel: ImChannel, isOnline: boolean) => ImBot>('im:set-online'),
    /** Forgets the bot with its credentials and its owner. */
    remove: request<(channel: ImChannel) => ImBot>('im:remove'),
    /** Another person is to command agents through the bot: the answer holds a new code. */
    forgetOwner: request<(channel: ImChannel) => ImBot>('im:forget-owner'),
    setNotices: request<(channel: ImChannel, notices: ImNotices) => ImBot>('im:set-notices'),
    setBehavior: request<(channel: ImChannel, patch: Partial<ImBehavior>) => ImBot>('im:set-behavior'),
    /** Those in which the bot has heard something. */
    listGroups: request<(channel: ImChannel) => readonly ImGroup[]>('im:list-groups'),
    getRunNewsPlaces: request<() => RunNewsPlaces>('im:get-run-news-places'),
    /** Takes the address of the group's robot; null forgets it. A wrong one is refused. */
    setWecomGroup: request<(address: string | null) => RunNewsPlaces>('im:set-wecom-group'),
    beginLogin: request<(channel: ImChannel) => ImBot>('im:begin-login'),
    answerLogin: request<(channel: ImChannel, code: string) => ImBot>('im:answer-login'),
    cancelLogin: request<(channel: ImChannel) => ImBot>('im:cancel-login'),
    /** With what new chats begin, in all apps or, where a channel is named, in that one. */
    defaults: {
      get: request<() => ImDefaultSettingsDocument>('im:defaults:get'),
      set: request<(channel: ImChannel | null, settings: ImDefaultSettings) => ImDefaultSettingsDocument>(
        'im:defaults:set',
      ),
      /** Back to what holds without a choice. */
      reset: request<(channel: ImChannel | null) => ImDefaultSettingsDocument>('im:defaults:reset'),
    },
  },
  binding: {
    /** The chat in which a session can be followed, if any. */
    resolveSession: request<(sessionId: string) => ImSessionChat | null>('im-binding:resolve-session'),
    onChanged: push<{ readonly sessionId: string }>('im-binding:changed'),
    /** The session stays; the chat goes on with another one. */
    release: request<(sessionId: string) => void>('im-binding:release'),
  },
}
