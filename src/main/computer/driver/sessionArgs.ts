import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'

/** Tools of which each session has its own state: a cursor, a recording, the last look at a window. */
const SESSION_TOOLS = new Set([
  'list_apps',
  'list_windows',
  'get_window_state',
  'verify_state',
  'zoom',
  'click',
  'double_click',
  'right_click',
  'drag',
  'scroll',
  'type_text',
  'press_key',
  'hotkey',
  'set_value',
  'invoke_menu',
  'launch_app',
  'kill_app',
  'set_window_frame',
  'move_cursor',
  'get_agent_cursor_state',
  'start_recording',
  'stop_recording',
])

/** The arguments with the name under which the driver knows the session, as far as the tool takes one. */
export function applyDriverSessionArgs(
  tool: string,
  args: JsonRecord,
  driverSessionId: string,
  inputSchemas: ReadonlyMap<string, JsonRecord>,
): JsonRecord {
  if (!SESSION_TOOLS.has(tool)) return args
  const schema = inputSchemas.get(tool)
  const declared = isRecord(schema?.properties) ? schema.properties : {}
  const keys =
    tool === 'get_agent_cursor_state'
      ? ['cursor_id', ...('session' in declared ? ['session'] : [])]
      : tool === 'move_cursor'
        ? ['cursor_id', 'session']
        : ['session']
  const applied: Record<string, unknown> = { ...args }
  for (const key of keys) {
    if (schema?.additionalProperties === false && !(key in declared)) delete applied[key]
    else applied[key] = driverSessionId
  }
  return applied
}
