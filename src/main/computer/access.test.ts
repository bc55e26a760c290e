/*
 * These tests drive the guards that stand between an agent's tool call and the driver. The helper
 * `open` builds an access layer over a fake driver session that lists one window of ours, pid 5
 * with window 50, and one of somebody else, pid 7 with window 70. Each test then looks at the code
 * of the refusal and at what reached the fake `call`, since a refused tool must never get that
 * far. The last test leaves the access layer aside and checks how our own processes are told from
 * others by their command lines.
 */
import { expect, test, vi } from 'vitest'
import { getComputerMcpDeps } from './access'
import { createOwnWindows } from './ownWindows'

const caller = { sessionId: 's', workingDir: '/work' }

function open({ isOn = true, prepare = async () => {}, isSecure = false } = {}) {
  const call = vi.fn(async (_: string, tool: string) => ({
    content: [],
    structuredContent:
      tool === 'list_windows'
        ? {
            windows: [
              { pid: 5, window_id: 50 },
              { pid: 7, window_id: 70 },
            ],
          }
        : {},
  }))
  const access = getComputerMcpDeps({
    sessions: { call },
    readStatus: async () => ({ installed: true }),
    win32: { tryInstead: async (_tool, _args, error) => Promise.reject(error) },
    // Only pid 5 is ours, whatever is asked, so a refusal for pid 7 must come from the number of
    // its window.
    ownPids: async () => new Set([5]),
    isSecureTarget: async () => isSecure,
    prepareRuntimeBeforeUse: prepare,
    isComputerUseEnabled: async () => isOn,
    // It acts at once with an empty checkpoint, as if nobody else used the mouse.
    withAgentInput: (act) => act(() => {}),
  })
  return { call, access }
}

test('no agent reaches our own windows, where the user allows what agents do', async () => {
  const { call, access } = open()
  expect(await access.callTool('list_windows', {}, caller)).toMatchObject({
    structuredContent: { windows: [{ pid: 7, window_id: 70 }] },
  })
  // The first aim is refused by its process. The other two name the foreign pid 7 with our window
  // 50, which is found only by listing the windows and keeping those of pid 5.
  const aims = [{ pid: 5 }, { pid: 7, window_id: 50 }, { target: { kind: 'window', pid: 7, window_id: 50 } }]
  for (const aim of aims) {
    await expect(access.callTool('click', aim, caller)).rejects.toMatchObject({ code: 'OWN_WINDOW' })
  }
  await access.callTool('click', { pid: 7, window_id: 70 }, caller)
  // The guards themselves call `list_windows` through the same mock, so only clicks are counted:
  // three were refused and one went through.
  expect(call.mock.calls.filter(([, tool]) => tool === 'click')).toHaveLength(1)
})

test('nothing is sent while the tools are switched off, and never to those that pass by the guards', async () => {
  const off = open({ isOn: false })
  await expect(off.access.callTool('click', {}, caller)).rejects.toThrow('Computer Use is disabled in Settings.')
  const on = open()
  for (const tool of ['browser_click', 'page', 'run_script', 'run_steps', 'install_ffmpeg']) {
    await expect(on.access.callTool(tool, {}, caller)).rejects.toMatchObject({ code: 'UNKNOWN_TOOL' })
  }
  // Both refusals come before the driver is asked for anything, not even for a list of windows.
  expect([off.call, on.call].flatMap(({ mock }) => mock.calls)).toEqual([])
})

test('what was not ready for one server of tools is prepared anew for the next', async () => {
  const prepare = vi.fn(async () => Promise.reject(new Error('not yet')))
  const { access } = open({ prepare })
  // The rejected promise is kept, so the second call gets the same error without a second attempt.
  for (const _ of [1, 2]) await expect(access.callTool('click', {}, caller)).rejects.toThrow('not yet')
  expect(prepare).toHaveBeenCalledTimes(1)
})

test('where a password is typed an agent may look, and does nothing', async () => {
  const { call, access } = open({ isSecure: true })
  const window = { pid: 7, window_id: 70 }
  // A tool that only looks returns before the check for secrets.
  await access.callTool('get_window_state', window, caller)
  for (const args of [window, { target: window }]) {
    await expect(access.callTool('type_text', args, caller)).rejects.toMatchObject({ code: 'SECURE_INPUT' })
  }
  expect(call.mock.calls.map(([, tool]) => tool)).not.toContain('type_text')
})

test('our windows are those of the app and of the browser that agents share with the user', async () => {
  const commands = [
    'chromium --user-data-dir=/data/browser --app=x',
    'chromium --user-data-dir=/data/browser2',
    'x',
    'chromium --user-data-dir=/data/agent-browser/own --no-first-run',
  ]
  // Pids follow the order of the commands, starting at 1.
  const running = () => commands.map((command, index) => [index + 1, { pid: index + 1, name: 'x', command }] as const)
  let available = true
  const own = createOwnWindows({
    profiles: () => ['/data/browser', '/data/agent-browser'],
    readProcesses: async () => ({ available, processes: new Map(available ? running() : []) }),
    now: () => 0,
  })
  // Pid 2 has a folder that merely begins with the same letters as `/data/browser`, so it is not
  // ours. Pid 4 lies inside `/data/agent-browser` and is.
  expect([...(await own())]).toEqual([process.pid, 1, 4])
  // One that has just opened is not taken for somebody else's.
  commands.push('chromium --user-data-dir=/data/agent-browser/copied-logins')
  expect([...(await own([5]))]).toEqual([process.pid, 1, 4, 5])
  // While nobody can tell, none is reached.
  available = false
  await expect(own([6])).rejects.toMatchObject({ code: 'OWN_WINDOW' })
})
