import { forDevices, request } from './define'

/** What a request of an agent's run came to. A refusal has a code that says whether another try makes sense. */
export type AgentRunAnswer =
  | { readonly ok: true; readonly result: unknown }
  | { readonly ok: false; readonly code: string; readonly message: string }

type Ask = (request: Readonly<Record<string, unknown>>) => AgentRunAnswer

/** Agents that work here for another computer of the account. Only such a one may ask. */
export const deviceAgentChannels = {
  deviceAgents: {
    open: request<Ask>('device-agents:open', forDevices),
    read: request<Ask>('device-agents:read', forDevices),
    write: request<Ask>('device-agents:write', forDevices),
    stop: request<Ask>('device-agents:stop', forDevices),
    close: request<Ask>('device-agents:close', forDevices),
  },
}
