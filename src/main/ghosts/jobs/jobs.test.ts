/*
 * Checks what plug-ins may ask of the app, and where they are cut off. Most tests start the whole
 * of the plug-in work with `startGhostWork`, install plug-ins with the manifest they need, and
 * send messages as a plug-in would with `say`. They then compare the replies with what the windows
 * were told, and play the user's part through `ask`. The last two tests use the allowance and the
 * job list directly, with a clock of their own, so that refilling and eviction can be followed
 * step by step.
 */
import { type GhostNotice, type GhostQuestion, type GhostUnread, ghostJobChannels } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { createAllowance } from './allowance'
import { createJobList } from './jobList'
import { startGhostWork, until } from './work.testing'

const { ghostJobs } = ghostJobChannels
/** The smallest picture that there is. */
const PICTURE = 'R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'

test('what the manifest does not declare is refused, whatever it is', async () => {
  const { install, say } = await startGhostWork()
  const { key } = install('bare', {})
  const types = ['notify', 'badge', 'confirm', 'preview', 'schedule', 'errand', 'task', 'workspace']
  for (const type of types) {
    // The messages hold nothing but their type, so rights must be checked before contents: an
    // errand without a prompt would otherwise be an INVALID_REQUEST.
    expect(await say(key, { type: `${type}-request` })).toMatchObject({ ok: false, errorCode: 'PERMISSION_DENIED' })
  }
  for (const action of [
    'generate_image',
    'edit_image',
    'oneshot_text',
    'deposit_media',
    'release_media',
    'query_job',
  ]) {
    expect(await say(key, { type: 'marnu-request', action })).toMatchObject({ errorCode: 'PERMISSION_DENIED' })
  }
})

test('notices are short, in one line, signed, and few', async () => {
  const { install, say, told, work } = await startGhostWork()
  const [{ key }, other] = [install('loud', { notify: true }), install('calm', { notify: true })]
  // A line break, a character that reverses the direction of text, and far too many letters: none
  // of the three may reach the window as it is.
  const text = `Done\n\u202e${'x'.repeat(500)}`
  expect(await say(key, { type: 'notify-request', text, tone: 'shrill' })).toEqual({ ok: true })
  // Refused although the first notice was fine: it is the pace that counts. The list below shows
  // that this one was not told.
  expect(await say(key, { type: 'notify-request', text })).toMatchObject({ errorCode: 'RATE_LIMITED' })
  work.notice(other.key, { textKey: 'secretSaved', textArgs: { name: 'a\nkey' } })
  // "Done", one space and 195 letters make 200 characters, the most that is left of a text. The
  // unknown tone has become 'info'. The app's own notice is cleaned the same way, down to its
  // arguments.
  expect(told<GhostNotice>(ghostJobs.onNotice.name)).toEqual([
    { ghostKey: key, name: 'loud', tone: 'info', text: `Done ${'x'.repeat(195)}` },
    { ghostKey: other.key, name: 'calm', tone: 'success', textKey: 'secretSaved', textArgs: { name: 'a key' } },
  ])
})

test('a dot stays until the user has looked, and goes with its plug-in', async () => {
  const { install, say, remove, ask } = await startGhostWork()
  const [one, two] = [install('one', { badge: true }), install('two', { badge: true })]
  for (const { key } of [one, two]) await say(key, { type: 'badge-request', unread: true, summary: '3 new' })
  const unread = async () => (await ask(ghostJobs.listUnread)).map(({ ghostKey }: GhostUnread) => ghostKey)
  // The latest dot comes first.
  expect(await unread()).toEqual([two.key, one.key])
  await ask(ghostJobs.markRead, one.key)
  expect(await unread()).toEqual([two.key])
  remove(two.key)
  expect(await unread()).toEqual([])
})

test('a plug-in that sets its dot without a pause holds nobody up, and can still take it back', async () => {
  const { install, say, told } = await startGhostWork()
  const { key } = install('flood', { badge: true })
  // The replies are not looked at here; what matters is that each of the 200 comes, and that the
  // windows hear of far fewer.
  for (let count = 0; count < 200; count++) await say(key, { type: 'badge-request', unread: true, summary: `${count}` })
  expect(told(ghostJobs.onUnread.name).length).toBeLessThan(50)
  expect(await say(key, { type: 'badge-request', unread: true })).toMatchObject({ errorCode: 'RATE_LIMITED' })
  // Taking the dot back must work even with the allowance spent, or the dot would stay lit for
  // something that is over.
  expect(await say(key, { type: 'badge-request', unread: false })).toEqual({ ok: true })
  expect(told(ghostJobs.onUnread.name).at(-1)).toEqual([])
})

test('the user answers a question once; until then the plug-in has no other', async () => {
  const { install, say, told, ask } = await startGhostWork()
  const { key } = install('asker', { confirm: true })
  const question = { type: 'confirm-request', body: 'Publish it?\nNow?', danger: true }
  // Not awaited yet: the reply comes only when the user has answered, so waiting here would never
  // end.
  const answer = say(key, question)
  // Read with no await in between, so the question has to reach the window within the call itself.
  // Unlike a notice, it keeps its line break.
  const [shown] = told<GhostQuestion>(ghostJobs.onQuestion.name)
  expect(shown).toMatchObject({ name: 'asker', kind: 'own', windowId: 1, body: question.body, isDangerous: true })
  expect(await say(key, question)).toMatchObject({ errorCode: 'RATE_LIMITED' })
  const requestId = shown?.requestId ?? ''
  expect(await ask(ghostJobs.answerQuestion, requestId, true)).toEqual({ handled: true })
  // The second answer finds no open question, and the first one stands: `confirmed` remains true.
  expect(await ask(ghostJobs.answerQuestion, requestId, false)).toEqual({ handled: false })
  expect(await answer).toEqual({ ok: true, confirmed: true })
})

test('a plug-in that asks again and again, or always shows another session, is soon refused', async () => {
  const { install, say, told, ask } = await startGhostWork()
  const { key } = install('pest', { confirm: true, workspace: true } as never)
  const tries = Array.from({ length: 12 })
  const questions: unknown[] = []
  for (const _ of tries) {
    const answer = say(key, { type: 'confirm-request', body: 'Please?' })
    // Each question is answered before the next, so it is the allowance that refuses, not the rule
    // of one at a time. Once that happens, the id found here is that of an older question, and
    // answering it changes nothing.
    await ask(ghostJobs.answerQuestion, told<GhostQuestion>(ghostJobs.onQuestion.name).at(-1)?.requestId ?? '', false)
    questions.push((await answer).errorCode)
  }
  // Ten of the twelve get through.
  expect(questions.filter((code) => code === 'RATE_LIMITED')).toHaveLength(2)
  // Each of the two kinds again gets ten through after the questions have used up theirs, so none
  // of the three draws on another's allowance.
  for (const message of [{ action: 'pick_folder' }, { dir: '/', focus: true }]) {
    const answers: unknown[] = []
    for (const _ of tries) answers.push((await say(key, { type: 'workspace-request', ...message })).errorCode)
    expect(answers.filter((code) => code === 'RATE_LIMITED')).toHaveLength(2)
  }
})

test('pages open beside the session in use, from named hosts; a schedule is only proposed', async () => {
  const pages: string[][] = []
  const showPage = async (...page: string[]) => void pages.push(page)
  const { install, say, told, ask } = await startGhostWork({}, { showPage })
  const { key } = install('guide', { preview: { hosts: ['*.example.org'] }, agent: { schedule: true } })
  const show = (url: string) => say(key, { type: 'preview-request', url })
  // Nobody has named a session in use so far, so there is none to put the page beside, even for a
  // permitted host.
  expect(await show('https://a.example.org/')).toMatchObject({ errorCode: 'NOT_FOCUSED' })
  await ask(ghostJobs.noteSessionInUse, 's1')
  // In turn: a host outside the pattern, no encryption, a user name before a permitted host, and a
  // scheme without any host.
  for (const url of ['https://example.com/', 'http://a.example.org/', 'https://me@a.example.org/', 'file:///etc']) {
    expect(await show(url)).toMatchObject({ errorCode: 'PERMISSION_DENIED' })
  }
  expect(await show('https://a.example.org/')).toEqual({ ok: true })
  // One entry only: the refused addresses never got as far as `showPage`.
  expect(pages).toEqual([['s1', 'https://a.example.org/']])

  const draft = { name: 'News', prompt: 'Read them', intervalMs: 3_600_000 }
  expect(await say(key, { type: 'schedule-request', ...draft })).toEqual({ ok: true })
  // An hour is accepted above, a millisecond is not, and the refused draft is not shown to the
  // user either.
  expect(await say(key, { type: 'schedule-request', ...draft, intervalMs: 1 })).toMatchObject({ ok: false })
  expect(told(ghostJobs.onScheduleDraft.name)).toMatchObject([{ name: 'guide', draft }])
})

test('a plug-in keeps files within its quota, changes only its own pictures, and gets what was made later', async () => {
  const orders: unknown[] = []
  const shown: string[] = []
  const model = { id: 'media:p:m', providerId: 'p', modelId: 'm', supportsEdit: true, kind: 'image' } as never
  const { install, say, client, remove, work } = await startGhostWork(
    {},
    {
      showMedia: async (_, sessionId, { kind, url, name }) => void shown.push([sessionId, kind, url, name].join()),
      generation: async () => ({
        ...{ listModels: () => [model], getMediaPreferenceConfig: () => ({ models: [model], standard: model }) },
        ...{
          onModelsChanged: () => () => {},
          noteTold: async () => {},
          listOrders: async () => [],
          resume: async () => {},
        },
        ...{ isBusy: () => false, dispose: () => {} },
        async order({ wish }) {
          // Notes what reaches the model, so that the end of the test can tell which requests got
          // that far and in what form.
          orders.push([wish.pictures.length, wish.durationSeconds])
          // The same picture for each order, so its hash is known beforehand.
          const url = `marnu-media://blobs/${'a'.repeat(64)}.png`
          const result = { kind: 'image', url, mimeType: 'image/png', name: '', providerId: 'p', model: 'm' } as const
          return { ok: true, id: 'o', result, file: '' }
        },
      }),
    },
  )
  const marnu = { media: ['deposit' as const], image: ['edit' as const], video: ['generate' as const] }
  const [art, other] = [install('art', { marnu }), install('other', { marnu })]
  const { key } = art
  const deposit = { type: 'marnu-request', action: 'deposit_media', data: PICTURE, mimeType: 'image/gif' }
  const kept = await say(key, deposit)
  // The data has 56 base64 characters without padding, which makes 56 / 4 * 3 = 42 bytes.
  expect(kept).toMatchObject({ ok: true, quotaUsedBytes: 42, url: expect.stringMatching(/^\/media\/\w+\.gif$/) })
  // The type is still said to be image/gif, so the claim alone does not get the bytes in.
  expect(await say(key, { ...deposit, data: 'AAAA' })).toMatchObject({ errorCode: 'UNSUPPORTED' })

  const edit = { type: 'marnu-request', action: 'edit_image', prompt: 'Red', pictures: [kept.url], mode: 'submit' }
  // The address is right, but the file is not the other plug-in's to use. No order comes of it, as
  // the list further down shows.
  expect(await say(other.key, edit)).toMatchObject({ errorCode: 'NOT_FOUND' })
  const { jobId } = await say(key, edit)
  const query = { type: 'marnu-request', action: 'query_job', jobId }
  // Submitting returns before the model has finished, so the job is asked for until it is done.
  await until(async () =>
    expect(await say(key, query)).toMatchObject({ status: 'done', hash: 'a'.repeat(64), model: 'm' }),
  )
  expect(await say(other.key, query)).toMatchObject({ errorCode: 'NOT_FOUND' })
  const film = { type: 'marnu-request', action: 'generate_video', prompt: 'Run', durationSeconds: 8.5 }
  expect(await say(key, film)).toMatchObject({ status: 'done' })
  // The edit came with one picture and no duration; the film with none, its 8.5 seconds cut to 8.
  expect(orders).toEqual([
    [1, undefined],
    [0, 8],
  ])

  // Only what is its own: another one's answer could name it, too.
  const addresses = [String(kept.address), 'https://example.org/a.png']
  // Neither call may fail: an address that is not the plug-in's, or not one of the media store, is
  // passed over.
  for (const ghost of [other, art]) await work.showMedia(ghost, 's1', addresses)
  expect(shown).toEqual([`s1,image,${kept.address},art`])

  const release = { type: 'marnu-request', action: 'release_media', hash: kept.hash }
  // Use is counted by references, so it falls to 0 as soon as the reference is gone, whatever
  // becomes of the file.
  expect(await say(key, release)).toMatchObject({ ok: true, released: true, quotaUsedBytes: 0 })
  expect(await say(key, release)).toMatchObject({ ok: true, released: false })
  remove(key)
  // Removal clears up without anybody waiting for it, hence the repeated look. The deposit was
  // released before, so this is about whatever other references the plug-in had.
  await until(async () => expect(await client.query('SELECT 1 FROM media_refs')).toEqual([]))
})

test('an allowance fills up again, and what has begun of an interval counts', () => {
  let now = 0
  const { take } = createAllowance({ burst: 3, refillMs: 10 }, () => now)
  // Four attempts, one more than the burst, so that the limit shows each time.
  const takeAll = () => Array.from({ length: 4 }, () => take('a')).filter(Boolean).length
  expect(takeAll()).toBe(3)
  now = 25
  // By 25 two intervals of 10 have passed, which gives two back; the 5 left over are not lost.
  expect(takeAll()).toBe(2)
  now = 30
  // Those 5 and the 5 since then complete the third interval. Counted afresh from 25, it would not
  // be full before 35.
  expect(takeAll()).toBe(1)
  // Each key has an allowance of its own.
  expect(take('b')).toBe(true)
})

test('the oldest jobs give way to new ones, but none that runs, and none of another plug-in', async () => {
  let now = 0
  // Every reading of the clock is later than the one before, so no two jobs end at the same time
  // and the oldest is beyond doubt.
  const jobs = createJobList<number>(() => ++now)
  const begin = (key: string, work = async () => 1) => jobs.start(key, work)?.jobId ?? ''
  // Its promise never settles, so it stays the oldest of all and still has to be kept.
  const running = begin('a', () => new Promise(() => {}))
  const others = begin('b')
  const ended: string[] = []
  for (let count = 0; count < 60; count++) {
    ended.push(begin('a'))
    // One turn of the microtask queue lets the job settle. Without it the jobs would pile up as
    // running, and `start` would turn new ones away.
    await Promise.resolve()
  }
  // The 49 newest ended jobs and the running one make 50 for this plug-in; the 50th from the end
  // had to go.
  expect(
    [running, ended.at(-1), ended.at(-49), ended.at(-50)].map((id = '') => jobs.find('a', id) !== undefined),
  ).toEqual([true, true, true, false])
  // Sixty newer jobs of 'a' have not pushed it out, since room is made only among a plug-in's own.
  expect(jobs.find('b', others)).toBeDefined()
  expect(jobs.find('a', others)).toBeUndefined()
})
