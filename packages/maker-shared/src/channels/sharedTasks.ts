import type { JoinedSession, SharedSession } from '../deviceLink/sharedTasks'
import { forDevices, push, request } from './define'

/** Sessions that people with accounts of their own are in together. */
export const sharedTaskChannels = {
  sharedTasks: {
    /** Null for a session that the user has to himself. */
    read: request<(sessionId: string) => SharedSession | null>('shared-tasks:read', forDevices),
    /** Makes a link with which one person can join. */
    invite: request<(sessionId: string) => string>('shared-tasks:invite', forDevices),
    /** Both hold at once, whether or not the service can be reached. */
    removeGuest: request<(sessionId: string, memberId: string) => void>('shared-tasks:remove-guest', forDevices),
    end: request<(sessionId: string) => void>('shared-tasks:end', forDevices),
    /** Somebody came or left. */
    onChanged: push<{ readonly sessionId: string }>('shared-tasks:changed', { topics: ['session'] }),
    joined: {
      list: request<() => readonly JoinedSession[]>('shared-tasks:joined:list'),
      join: request<(link: string) => JoinedSession>('shared-tasks:joined:join'),
      leave: request<(sharedTaskId: string) => void>('shared-tasks:joined:leave'),
      onChanged: push<readonly JoinedSession[]>('shared-tasks:joined:changed'),
    },
  },
}
