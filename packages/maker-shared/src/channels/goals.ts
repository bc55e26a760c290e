import type { GoalLimits, GoalPatch, GoalState } from '../goals'
import { forDevices, push, request } from './define'

/** Goals that sessions work towards. */
export const goalChannels = {
  goals: {
    set: request<(sessionId: string, goal: GoalLimits & { readonly objective: string }) => GoalState>(
      'maker:goal:set',
      forDevices,
    ),
    /** What is missing in the patch stays; null takes a limit away. */
    update: request<(sessionId: string, patch: GoalPatch) => GoalState>('maker:goal:update', forDevices),
    clear: request<(sessionId: string) => void>('maker:goal:clear', forDevices),
    pause: request<(sessionId: string) => void>('maker:goal:pause', forDevices),
    resume: request<(sessionId: string) => void>('maker:goal:resume', forDevices),
    get: request<(sessionId: string) => GoalState | null>('maker:goal:get-status', forDevices),
    onChanged: push<{ readonly sessionId: string; readonly goal: GoalState | null }>('maker:goal:status-changed', {
      topics: ['session'],
    }),
  },
}
