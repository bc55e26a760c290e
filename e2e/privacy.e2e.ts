/*
 * Checks what the app reports to its makers: nothing before the user agrees, then usage, logs and
 * crashes without his words in them. The app's environment points it to a local proxy that lets
 * through a single host name and ends its TLS with a certificate made for the test. From there
 * requests go to the collectors of the test cloud, which records them, and the tests read that
 * record. The environment has to be complete before the app starts, so the proxy is set up first.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import http, { type IncomingMessage } from 'node:http'
import https from 'node:https'
import net, { type AddressInfo, type Server, type Socket } from 'node:net'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, onTestFinished, test } from 'vitest'
import { startCloud, type TestCloud } from '../src/main/cloud/testing'
import { freshHome, startApp, until } from './support/app'
import { openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS
/**
 * The certificate and the proxy's check must both use this very name, or the connection is
 * refused.
 */
const LOG_STORE = 'marnu-logs.cn-test.log.aliyuncs.com'

/** Leads the log store's name to the collectors, and everything else nowhere. */
async function proxyTo(cloud: TestCloud, folder: string): Promise<Readonly<Record<string, string>>> {
  const [key, certificate] = ['key.pem', 'certificate.pem'].map((name) => path.join(folder, name))
  // TLS clients compare the host name with `subjectAltName`, so the common name alone would not
  // do.
  const subject = ['-subj', '/CN=logs', '-addext', `subjectAltName=DNS:${LOG_STORE}`]
  // Together with `-nodes` this writes a key without a passphrase, which the server below can read
  // directly. The call blocks, so both files exist before they are read.
  const made = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-keyout', String(key)]
  execFileSync('openssl', ['req', '-x509', '-nodes', ...made, '-out', String(certificate), ...subject], {
    stdio: 'ignore',
  })
  const read = (file = '') => fs.readFileSync(file)
  const secure = https.createServer({ key: read(key), cert: read(certificate) }, (request, response) => {
    const { method, url = '', headers } = request
    // Only the path and query come from the request, the host from the cloud. Method and headers
    // are passed on unchanged.
    const onward = http.request(new URL(url, cloud.urls.global), { method, headers }, (answer) => {
      response.writeHead(answer.statusCode ?? 500, answer.headers)
      answer.pipe(response)
    })
    request.pipe(onward)
  })
  const proxy = http.createServer()
  // The ports come back in the order of the servers, the TLS one first.
  const [securePort, proxyPort] = await Promise.all([secure, proxy].map(listen))
  // For a CONNECT request, `url` is just host and port. The client starts its TLS handshake after
  // the 200, so that line must be written before the two sockets are joined. The error handlers
  // are needed because an unhandled `error` event on a socket would end the test process.
  proxy.on('connect', ({ url }: IncomingMessage, client: Socket) => {
    client.on('error', () => client.destroy())
    if (url !== `${LOG_STORE}:443`) return client.end('HTTP/1.1 502 Bad Gateway\r\n\r\n')
    const target = net.connect(Number(securePort), '127.0.0.1').on('error', () => client.destroy())
    client.write('HTTP/1.1 200 OK\r\n\r\n')
    client.pipe(target).pipe(client)
  })
  // Node reads the extra certificate when a process starts, so this can't be added to a running
  // app.
  return { HTTPS_PROXY: `http://127.0.0.1:${proxyPort}`, NODE_EXTRA_CA_CERTS: String(certificate) }
}

async function listen(server: Server): Promise<number> {
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  return (server.address() as AddressInfo).port
}

test('the makers are told what the user has switched on, and never what was said, read or named', async () => {
  const cloud = await startCloud()
  const home = freshHome()
  const env = { ...cloud.collectors.environment(), ...(await proxyTo(cloud, home)) }
  // The answer, the question and the folder's name all contain “planted”, so a single pattern
  // finds any of them in a report.
  const model = await modelServer([{ answer: { text: 'planted-answer' } }])
  const app = await startApp({ home, env })
  const { page } = app
  await openSession(app, model, path.join(home, 'planted project'))
  await say(page, 'planted-question with planted-token')
  await page.getByText('planted-answer').waitFor()
  await page.evaluate(() => {
    location.hash = '#/settings?tab=about'
  })
  const sent = page.getByRole('region', { name: 'What is sent' })
  await sent.waitFor()
  // A whole conversation has taken place by now, and still nothing may have been sent.
  expect(cloud.requests).toEqual([])

  const usage = sent.getByRole('switch', { name: 'Usage statistics' })
  await usage.click()
  const question = page.getByRole('alertdialog')
  await question.getByRole('button', { name: 'Cancel' }).click()
  // Turning the switch on only asks; after “Cancel” it must still be off.
  expect(await usage.isChecked()).toBe(false)
  await usage.click()
  await page.waitForTimeout(600)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/consent.png` })
  await question.getByRole('button', { name: 'Agree' }).click()
  await until('the first report', async () => cloud.count('/analytics') > 0)
  const [report] = cloud.requests
  expect(report && cloud.collectors.readUsage(report)).toMatchObject({ properties: { '#tag': 'app_start' } })

  await sent.getByRole('button', { name: 'Send logs…' }).click()
  await page.waitForTimeout(600)
  await question.getByRole('button', { name: 'Send', exact: true }).click()
  const code = sent.getByText(/^\w{4}-\w{4}$/)
  await code.waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/whatIsSent.png`, fullPage: true })
  const logs = cloud.requests.at(-1)
  // The code that the user sees has to be the one sent with the logs, so that the two can be
  // matched.
  expect(logs?.body.__tags__).toMatchObject({ uploadCode: await code.textContent(), reason: 'manual' })
  // Goes through the usage report as well as the logs.
  for (const { text } of cloud.requests) {
    expect(text).not.toMatch(/planted|dummy-key/)
    expect(text).not.toContain(home)
  }

  await sent.getByRole('button', { name: 'Withdraw' }).click()
  await until('everything to be off', async () => !(await usage.isChecked()))
  await model.close()
  await cloud.close()
})

test('a crash is told with its log when the user has allowed that', async () => {
  const cloud = await startCloud()
  const home = freshHome()
  // The fault is loaded into the app's process and looks for the file `now` every 200 ms. This
  // lets the test choose the moment of the crash, after the consent is given. `unref` keeps the
  // timer from holding the process open.
  const [fault, signal] = [path.join(home, 'fault.mjs'), path.join(home, 'now')]
  fs.writeFileSync(
    fault,
    `import fs from 'node:fs'
    import { isMainThread } from 'node:worker_threads'
    const isTime = () => fs.existsSync(${JSON.stringify(signal)})
    if (isMainThread) setInterval(() => { if (isTime()) throw new Error('planted words') }, 200).unref()`,
  )
  const env = { ...cloud.collectors.environment(), ...(await proxyTo(cloud, home)), NODE_OPTIONS: `--import=${fault}` }
  const app = await startApp({ home, env })
  await app.page.evaluate(async () => {
    const { hostBridge } = globalThis as unknown as { hostBridge: HostBridge }
    await hostBridge.privacy.setConsent(true)
    await hostBridge.setLogUploadCrashAuto(true)
  })
  // Its existence is the signal; the content doesn't matter.
  fs.writeFileSync(signal, '')
  expect(await app.ended).toBe(1)
  if (!cloud.requests.length) {
    // It was gone before that was told. The next start does it, after half a minute.
    fs.rmSync(signal)
    await startApp({ home, env })
    await until('the report', async () => cloud.requests.length > 0, 90_000)
  }
  // One crash gives one report, whether it was sent at once or by the next start.
  const [report, ...more] = cloud.requests
  expect(more).toEqual([])
  expect(report?.body.__tags__).toMatchObject({
    reason: expect.stringMatching(/^crash-(?:immediate|backfill)$/),
    crashAtMs: expect.stringMatching(/^\d+$/),
  })
  expect(report?.text).toContain('uncaught exception')
  // The log tells that there was an uncaught exception, but the error's message, “planted words”,
  // must not be in it.
  expect(report?.text).not.toMatch(/planted/)
  await cloud.close()
})

test('an app that knows no address of its makers shows nothing of all that', async () => {
  const { page } = await startApp()
  await page.evaluate(() => {
    location.hash = '#/settings?tab=about'
  })
  // `count` doesn't wait, so the page has to be there first. Otherwise zero could merely mean that
  // nothing was drawn yet.
  await page.getByRole('region', { name: 'Storage' }).waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/about.png`, fullPage: true })
  expect(await page.getByText('What is sent').count()).toBe(0)
})
