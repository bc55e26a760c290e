/*
 * Checks, against a cloud that runs in the test, what the privacy module sends and when:
 * heartbeats, log uploads, usage reports and the logs of a crash. A test builds an app with
 * startApp, calls its handlers by name through ask, and then looks at the requests that the cloud
 * has recorded or at the markers on disk. The cloud and the home folder are made anew for each
 * test, so two apps started within one test share both, and the second can stand for the next
 * start. Tests that expect a log upload close the logging first.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { AuthState } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { createOwnerStay } from '../accounts'
import { makeUserData } from '../accounts/testAccounts'
import { startCloud, type TestCloud } from '../cloud/testing'
import type { PreviousRunReport } from '../foundation/diagnostics'
import { closeLogging, configureLogging, createLogger } from '../foundation/logger'
import { createSmallSettings } from '../foundation/settings'
import { createPrivacy, type ReporterAccount } from '.'
import { withoutPrivateWords } from './logUpload/withoutPrivateWords'
import { parseInjectedTarget, readReportTargets } from './reportTargets'

/**
 * Set before each test and read by startApp and the helpers below, so those work only inside a
 * running test.
 */
let cloud: TestCloud
let home: string
beforeEach(async () => {
  cloud = await startCloud()
  home = makeUserData()
  configureLogging({ logsDir: path.join(home, 'logs') })
})
afterEach(async () => {
  // One test switches to fake timers. Should it fail before it switches back, the real ones return
  // here, ahead of the closing steps.
  vi.useRealTimers()
  await closeLogging()
  await cloud.close()
})

/**
 * Only the id is filled in, as the cast hides the rest. The heartbeat and the usage report are
 * expected to carry it as userId.
 */
const ADA = { id: 'ada-1' } as AuthState['user']

/**
 * Without env the app knows the addresses of the test cloud, while an empty object leaves it with
 * none. The runs stand for what is known of earlier runs at the start.
 */
interface AppOptions {
  readonly env?: Readonly<Record<string, string>>
  readonly runs?: readonly PreviousRunReport[]
}

/**
 * A served handler as ask calls it: the caller comes first, then the arguments.
 */
type Call = (...args: unknown[]) => Promise<unknown>

/**
 * Builds the privacy module around an account that is signed out at first. The user and the table
 * of handlers live in this closure: signIn changes the one, and the router's serve fills the other
 * when the module registers its handlers. The default env is worked out at each call, so it
 * belongs to the cloud of the running test.
 */
function startApp({ env = cloud.collectors.environment(), runs = [] }: AppOptions = {}) {
  const settings = createSmallSettings({ userDataDir: home, ownerDir: () => null }).privacy
  const stay = createOwnerStay(createLogger('test'))
  const listeners = new Set<() => void>()
  const pushes: unknown[] = []
  let user: AuthState['user'] = null
  let served: Record<string, Call> = {}
  const account: ReporterAccount = {
    // The whole state follows from user: null gives mode local and isAuthenticated false, and
    // after signIn(ADA) it reads cloud and true.
    getAuthState: () => ({ user, mode: user ? 'cloud' : 'local', isAuthenticated: user !== null }) as AuthState,
    onAuthStateChange(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    isVerified: () => user !== null,
  }
  stay.ownerOpened()
  const privacy = createPrivacy({
    logsDir: path.join(home, 'logs'),
    markersDir: path.join(home, 'diagnostics/pending-crashes'),
    router: {
      // The handlers come as a flat set with a nested group named privacy. Both are laid into one
      // table, so that ask finds either by its bare name. If a name were in both, the nested one
      // would win, being spread last.
      serve(_channels, handlers) {
        const { privacy: inner, ...flat } = handlers as unknown as Record<string, Call> & { privacy: object }
        served = { ...flat, ...inner }
        return () => {}
      },
    },
    // Only the payloads are kept, in the order of sending, so pushes.at(-1) is the latest thing a
    // page would have heard.
    captureOwner: () => ({ push: (_channel: unknown, payload: unknown) => pushes.push(payload) }) as never,
    accounts: stay,
    settings,
    network: {
      fetch: cloud.collectors.fetch,
      initClientEndpoints: async () => ({ ok: true }),
      // The address of the heartbeat comes from here and not from targets, so an app with an empty
      // env still has it.
      getClientEndpoint: () => `${cloud.urls.global}/heartbeat`,
    },
    targets: readReportTargets(env),
    account: async () => account,
    facts: { appVersion: '1.2.3', region: 'global', platform: 'linux', arch: 'x64', osVersion: '6' },
    uiLanguage: () => 'en',
    deviceId: () => 'device-1',
    getPreviousRunReports: () => runs,
  })
  // Runs after a failed test as well, so no test has to dispose of its apps itself.
  onTestFinished(privacy.dispose)
  return {
    privacy,
    pushes,
    endOwner: stay.endOwnerWork,
    // Being async, it turns even a handler's synchronous throw into a rejection, which the rejects
    // expectations need. A name that isn't served gives undefined and no error, so a misspelt one
    // shows only in what the test expects of the answer.
    ask: async (name: string, ...args: unknown[]) => served[name]?.({}, ...args),
    signIn(next: AuthState['user']) {
      // The user changes before the listeners are told, because they may ask for the state while
      // they are being called.
      user = next
      for (const listener of listeners) listener()
    },
  }
}

/**
 * Filters anew at each call, so waitFor can poll it. The parameter hides the path module within
 * this function.
 */
const sent = (path: string) => cloud.requests.filter((request) => request.path === path)
const LOG_STORE = '/logstores/client/track'
/**
 * A folder that isn't there counts as one without markers, so a test can ask before a crash has
 * been noted.
 */
const markers = () => {
  const folder = path.join(home, 'diagnostics/pending-crashes')
  return fs.existsSync(folder) ? fs.readdirSync(folder) : []
}

describe('what leaves the computer', () => {
  it('is nothing until the user agrees, and each part of it only while it is switched on', async () => {
    const app = startApp()
    app.signIn(ADA)
    const report = { kind: 'page-view', tag: 'app_start', ...ids() }
    // Without consent the switch and the upload are refused with a code, whereas a usage report is
    // just answered with false.
    await expect(app.ask('setHeartbeatEnabled', true)).rejects.toMatchObject({ code: 'PRIVACY_CONSENT_REQUIRED' })
    await expect(app.ask('uploadLogs')).rejects.toMatchObject({ code: 'PRIVACY_CONSENT_REQUIRED' })
    expect(await app.ask('reportUsage', report)).toBe(false)
    // Consent alone switches nothing on: the report is still dropped, and even a fatal shutdown
    // sends no log.
    await app.ask('setConsent', true)
    expect(await app.ask('reportUsage', report)).toBe(false)
    app.privacy.handleFatalShutdown('fault')
    expect(cloud.requests).toEqual([])

    await app.ask('setHeartbeatEnabled', true)
    await vi.waitFor(() => expect(sent('/heartbeat')).toHaveLength(1))
    expect(sent('/heartbeat')[0]?.body).toEqual({ userId: 'ada-1', platform: 'linux', appVersion: '1.2.3' })
    expect(await app.ask('setAnalyticsEnabled', true)).toMatchObject({ analyticsEnabled: true, isCustomized: true })
    expect(await app.ask('reportUsage', report)).toBe(true)

    await app.ask('setConsent', false)
    expect(await app.ask('reportUsage', report)).toBe(false)
    // What was on before doesn't come back by itself.
    await app.ask('setConsent', true)
    expect(await app.ask('getAnalyticsSettings')).toMatchObject({ analyticsEnabled: false })
    expect(await app.ask('getHeartbeatSettings')).toEqual({ privacyConsentAccepted: true, heartbeatEnabled: false })
    expect(app.pushes.at(-1)).toMatchObject({ manualUploadAvailable: true, crashAutoUploadEnabled: false })
  })

  it('ends with the stay of the owner who has agreed', async () => {
    const app = startApp()
    await app.ask('setConsent', true)
    await app.ask('setHeartbeatEnabled', true)
    await app.endOwner()
    // The consent was given in the stay that has ended, so a sign-in afterwards must not set the
    // heartbeat going.
    app.signIn({ ...ADA, id: 'bob-1' } as AuthState['user'])
    // There is no event to wait for when nothing should happen, so a wrongly sent heartbeat gets
    // 50 ms to show up.
    await new Promise((resolve) => setTimeout(resolve, 50))
    expect(sent('/heartbeat')).toEqual([])
  })

  it('of the log are the words of the app, and nothing of the user', async () => {
    const app = startApp()
    const log = createLogger('work')
    // These go into the log by different ways: as a value, in a path, in the message of an error
    // and as plain words. None may be in the upload.
    const planted = ['planted-token-4711', 'Planted Title', 'planted folder', 'planted words', 'planted@example.org']
    const [token, title, folder, words, mail] = planted
    log.info('a turn has ended', { title, sessionId: '0b8f6b1e-7d0c-4a55-9c2b-0a1c5f1d2e3f', isDone: true })
    log.warn(`the folder can't be read: /home/kim/${folder}/notes.txt`, { token, kind: 'cut-off' })
    log.error('no answer', new Error(`ENOENT: ${words} in ${mail}`))
    log.error(`the agent isn’t there and doesn't answer`, { said: `It's "${words}"`, code: 'ECONNREFUSED' })
    createLogger('renderer/database').info(JSON.stringify({ event: 'opened', userId: words, count: 2 }))
    // The sixth line written here, but only five records are expected: what is logged under this
    // scope is left out whole.
    createLogger('claude-code/0b8f6b1e-7d0c-4a55-9c2b-0a1c5f1d2e3f').info(`it said ${words}`)
    await closeLogging()
    await app.ask('setConsent', true)
    const answer = await app.ask('uploadLogs')

    expect(answer).toEqual({ uploadCode: expect.stringMatching(/^\w{4}-\w{4}$/), records: 5 })
    const [request] = sent(LOG_STORE)
    // The folder name kim from the logged path and the test's own home folder must be gone too.
    for (const secret of [...planted, 'kim', home]) expect(request?.text).not.toContain(secret)
    // The header counts bytes and not characters. The curly apostrophe in one message takes three
    // bytes in UTF-8, so the length of the string would be too small.
    expect(request?.headers['x-log-bodyrawsize']).toBe(String(Buffer.byteLength(request?.text ?? '')))
    const { __tags__: tags, __logs__: logs } = (request?.body ?? {}) as {
      __tags__: object
      __logs__: { message: string; scope: string }[]
    }
    const { uploadCode } = answer as { readonly uploadCode: string }
    expect(tags).toMatchObject({ uploadCode, deviceId: 'device-1', reason: 'manual' })
    expect(tags).not.toHaveProperty('userId')
    // Only the first line of each message is compared, since a stack can follow it. Keys stay and
    // free text becomes <text>, while ids, booleans, numbers and codes are kept. The path in the
    // second message disappears altogether.
    expect(logs.map(({ message }) => message.split('\n')[0])).toEqual([
      'a turn has ended { title: <text>, sessionId: 0b8f6b1e-7d0c-4a55-9c2b-0a1c5f1d2e3f, isDone: true }',
      "the folder can't be read: { token: [REDACTED], kind: cut-off }",
      'no answer Error ENOENT',
      "the agent isn’t there and doesn't answer { said: <text>, code: ECONNREFUSED }",
      '{event: opened,userId: <text>,count: 2}',
    ])
    expect(logs.at(-1)).toMatchObject({ scope: 'renderer/database' })
  })

  // Each message holds the word in another shape, such as between escaped quotes, in a quote that
  // is cut off or in a path with blanks. The test asks only that the word is gone, not what the
  // line becomes.
  it.each([
    ['a text in JSON', '{"event":"opened","title":"planted","said":"a \\"planted\\": text"}'],
    ['an error of another name', 'it failed { error: ModelRefusal: planted words\n    at planted }'],
    ['an error of a page', 'unhandled rejection Error: planted\n    at f (http://app.marnu.localhost/assets/a.js:1:2)'],
    ['a text that was cut in its middle', "the title { title: 'planted \\"],
    ['a text in a list', "names [ 'planted', \"it's planted\", `planted` ]"],
    ['a Windows path with blanks', 'wrote C:\\Users\\planted\\My planted file.txt'],
    ['a name behind a colon', 'the page is gone: label=planted'],
    ['whoever else uses the computer', 'heartbeat client started (interval=300000ms, uid=planted)'],
    ['brackets in what another program said', 'it failed: no such branch [planted] { name: planted }'],
    ['the project of a stack', 'fault\n\tat run (/home/me/planted/src/planted.ts:1:2)'],
    ['a path in the project', 'loaded docs/planted.md'],
  ])('without %s', (_, message) => {
    expect(withoutPrivateWords(message)).not.toContain('planted')
  })
})

describe('after a crash', () => {
  // Gives the consent and the switch for crash uploads, then writes a line and closes the log, so
  // that there is something to send.
  const allow = async ({ ask }: ReturnType<typeof startApp>) => {
    await ask('setConsent', true)
    await ask('setLogUploadCrashAuto', true)
    createLogger('work').info('before the crash')
    await closeLogging()
  }

  it('the log is sent at once, or after the next start when that fails', async () => {
    const app = startApp()
    await allow(app)
    // Only the first upload is answered with 500. The attempt at the crash therefore leaves its
    // marker, and that of the next start can succeed.
    cloud.fail(LOG_STORE, { kind: 'status', status: 500, times: 1 })
    app.privacy.handleFatalShutdown('fault')
    await vi.waitFor(() => expect(sent(LOG_STORE)).toHaveLength(1))
    // The name is taken now because the file is gone after the backfill. Its first twelve
    // characters are expected as the crashToken.
    const [marker] = markers()

    const run = (kind: PreviousRunReport['kind']) =>
      ({ kind, marker: { heartbeatAt: Date.now() - 60_000 } }) as PreviousRunReport
    // Only the timeouts are faked, and before the next app starts, so that the test can advance
    // the delay of its backfill. Date stays real.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const next = startApp({ runs: [run('vanished'), run('clean'), run('error-exit')] })
    next.privacy.scheduleStartupBackfill()
    await vi.advanceTimersByTimeAsync(60_000)
    // Real time is back before the polling, so that the upload can finish at its own pace.
    vi.useRealTimers()
    await vi.waitFor(() => expect(markers()).toEqual([]))
    // Three earlier runs were handed in, yet just one more request may follow the failed one, and
    // it belongs to the marker of the crash.
    const [, request, ...more] = sent(LOG_STORE)
    expect(more).toEqual([])
    expect(request?.body.__tags__).toMatchObject({ reason: 'crash-backfill', crashToken: marker?.slice(0, 12) })
  })

  // The last value tells whether markers are kept. Without consent both the earlier one and that
  // of this crash must be gone. With settings that can't be parsed, here a lone bracket, the
  // earlier one stays and the new one joins it, which makes two.
  it.each([
    ['nobody has agreed', () => {}, false],
    ['the settings can not be read', () => fs.writeFileSync(path.join(home, 'privacy-settings.json'), '['), true],
  ])('nothing is sent while %s', async (_, prepare, isKept) => {
    const app = startApp()
    const [folder, earlier] = [path.join(home, 'diagnostics/pending-crashes'), '0123456789ab.json']
    fs.mkdirSync(folder, { recursive: true })
    fs.writeFileSync(path.join(folder, earlier), JSON.stringify({ kind: 'crash', crashAtMs: Date.now() }))
    prepare()
    app.privacy.handleFatalShutdown('fault')
    // Counted right after the call and without a wait, so the markers have to be written or
    // removed before handleFatalShutdown returns.
    expect(markers()).toHaveLength(isKept ? 2 : 0)
    expect(cloud.requests).toEqual([])
  })
})

/**
 * Stands below its first use, which works because the test bodies run only after the whole module
 * has been evaluated. Both ids have the form that readUsageReport demands.
 */
const ids = () => ({ distinctId: crypto.randomUUID(), deviceId: crypto.randomUUID() })

it('only the service can read the usage statistics, and a page can put no text into them', async () => {
  const app = startApp()
  app.signIn(ADA)
  await app.ask('setConsent', true)
  await app.ask('setAnalyticsEnabled', true)
  const report = { kind: 'active-user', tag: 'app_engaged', date: '2026-03-09', ...ids() }
  // A field that isn't known is left out without an error, whereas a known one of the wrong form,
  // as the date further down, is refused.
  await app.ask('reportUsage', { ...report, text: 'planted' })
  const [request] = sent('/analytics')
  expect(Object.keys(request?.body ?? {})).toEqual(['pkv', 'ekey', 'payload'])
  const data = request && cloud.collectors.readUsage(request)
  expect(data).toMatchObject({ event: 'active-user', properties: { '#tag': 'app_engaged', userId: 'ada-1' } })
  expect(JSON.stringify(data)).not.toContain('planted')
  await expect(app.ask('reportUsage', { ...report, date: 'planted' })).rejects.toThrow('date has another form')
})

it('an app that knows no address of the makers has nothing to tell them', async () => {
  const app = startApp({ env: {} })
  // Consent is given, so the refusal below can only come from the missing target. Its code differs
  // from that of a missing consent.
  await app.ask('setConsent', true)
  await expect(app.ask('uploadLogs')).rejects.toMatchObject({ code: 'LOG_UPLOAD_UNAVAILABLE' })
  expect(await app.ask('getUsageReporting')).toBeNull()
  expect(await app.ask('getLogUploadSettings')).toMatchObject({ targetConfigured: false, manualUploadAvailable: false })
})

// Each change is laid over a whole target. The first row changes nothing and shows that the blanks
// around region are trimmed. The others leave a name empty after trimming, put slashes where a
// plain name must stand, or drop region, as JSON.stringify leaves out what is undefined.
it.each([
  [{}, true],
  [{ logstore: ' ' }, false],
  [{ project: 'a/../b' }, false],
  [{ endpointHost: 'evil.example/.log.aliyuncs.com' }, false],
  [{ region: undefined }, false],
])('takes only a whole target with plain names: %j', (change, isTarget) => {
  const target = {
    region: ' cn ',
    project: 'logs',
    logstore: 'client',
    endpointHost: 'cn-a.log.aliyuncs.com',
    ...change,
  }
  expect(parseInjectedTarget(JSON.stringify(target)) !== null).toBe(isTarget)
})
