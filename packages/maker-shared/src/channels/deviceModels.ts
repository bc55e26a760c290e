import { forDevices, request } from './define'
import type { AgentRunAnswer } from './deviceAgents'

type Ask = (request: Readonly<Record<string, unknown>>) => AgentRunAnswer

/** Requests of agents on another computer of the account, answered by the models of this one. Only such a one may ask. */
export const deviceModelChannels = {
  deviceModels: {
    open: request<Ask>('device-models:open', forDevices),
    read: request<Ask>('device-models:read', forDevices),
    write: request<Ask>('device-models:write', forDevices),
    close: request<Ask>('device-models:close', forDevices),
  },
}
