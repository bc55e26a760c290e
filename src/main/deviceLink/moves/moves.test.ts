/*
 * Plays whole moves between two computers in one process: departures, arrivals and the move book
 * are real, while sessions, folders and the line between the computers are imitated. The
 * imitations report their steps to `life.step`, where a test can kill the app or cut the line. A
 * killed app begins anew with what was stored before. Each test starts a move, waits for
 * `settled`, and then asks `awake` where the session goes on.
 */
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { sessionMoveChannels } from '@marnu/maker-shared/channels'
import { IpcError } from '@marnu/maker-shared/ipcErrors'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { OwnerWork } from '../../foundation/ownerWork'
import { createArrivals } from './arrivals'
import { createDepartures } from './departures'
import { MoveBook } from './moveBook'
import type { FoldersOfMoves, SessionsOfMoves } from './types'

const { arrival } = sessionMoveChannels.sessionMoves
const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn(), fatal: vi.fn() }
const owner = { isCurrent: () => true, push: () => {} } as unknown as OwnerWork
/**
 * Code that waits for this stops there for good, without an error or a `finally`, just as in a
 * process that is gone.
 */
const never = () => new Promise<never>(() => {})
const model = { model: 'm', providerId: null, effort: null, permissionMode: 'ask', fastMode: false }

interface Stored {
  status: string
  isHidden: boolean
}

/** Two computers whose sessions and files outlive their apps. */
async function twoComputers(
  onStep: (computer: 'source' | 'target', step: string) => 'kill' | 'cut' | undefined = () => undefined,
) {
  const home = await mkdtemp(path.join(os.tmpdir(), 'marnu-moves-'))
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }))

  function computer(name: 'source' | 'target', start: (life: Life) => Promise<unknown> | unknown) {
    // What is made here, outside `begin`, outlives a kill. Only `life` and the app itself are new
    // after it.
    const stored = new Map<string, Stored>()
    const folder = path.join(home, name)
    const self = { stored, folder, made: new Set<string>(), life: undefined as unknown as Life, start: () => begin() }
    function begin() {
      let end = () => {}
      const killed = new Promise<void>((resolve) => (end = resolve))
      const life: Life = {
        killed,
        isOver: false,
        async step(step) {
          // What is left of a killed app stops at its next step, so that it changes nothing beside
          // the app that took its place.
          if (life.isOver) return never()
          const fate = onStep(name, step)
          if (fate === 'cut') throw new IpcError('DEVICE_LINK_NOT_CONNECTED', 'cut')
          if (fate !== 'kill') return
          // Until `begin` puts a new life in its place, this keeps `settled` waiting: in the pause
          // before the restart nothing counts as over.
          life.isOver = true
          end()
          // It is started again a moment later.
          setTimeout(begin, 5)
          return never()
        },
      }
      self.life = life
      void start(life)
    }
    return self
  }

  const sessionsOf = (name: 'source' | 'target', life: Life): SessionsOfMoves => {
    const { stored } = name === 'source' ? source : target
    const change = async (step: string, id: string, patch: Partial<Stored>) => {
      // The step comes before the change, so a kill or cut here leaves the session as it was.
      await life.step(step)
      stored.set(id, { ...(stored.get(id) ?? { status: 'active', isHidden: true }), ...patch })
    }
    return {
      async read(_, id) {
        await life.step('read')
        if (stored.get(id)?.status !== 'active') throw new IpcError('UNSUPPORTED_CAPABILITY', 'not there')
        const facts = { workspaceKind: 'project', agentKind: 'pi', hasMemory: true, messageCount: 1 } as const
        return { ...facts, sessionIds: [id], workingDir: '/work', otherFolders: [], model }
      },
      rest: async () => (await life.step('rest'), true),
      async pack(_, _id, _folder, file) {
        await life.step('pack')
        await rm(path.dirname(file), { recursive: true, force: true })
        await mkdir(path.dirname(file), { recursive: true })
        await writeFile(file, 'what was said')
      },
      setStatus: (id, status) => change(`to ${status}`, id, { status }),
      isActive: async (_, id) => stored.get(id)?.status === 'active',
      dialogueDir: async () => '/dialogue',
      chooseModel: async () => model,
      async store(_, { sessionId }) {
        await change('store', sessionId, { status: 'active', isHidden: true })
        // A second step after the change: a kill can also fall when the session is stored but
        // nobody has heard of it.
        await life.step('stored')
      },
      removeUnfinished: () => life.step('remove unfinished'),
      reveal: (_, id) => change('reveal', id, { isHidden: false }),
    }
  }

  const foldersOf = (name: 'source' | 'target', life: Life): FoldersOfMoves => ({
    async find(folder) {
      await life.step('find the folder')
      return {
        ...{ root: folder, name: 'work', commits: null },
        measure: async () => ({ count: 1, bytes: 1, privateFiles: { names: [], count: 0, bytes: 0 } }),
        async pack({ target: place }) {
          await life.step('pack the folder')
          // More than one piece of 1,048,576 bytes: `sendFile` needs a second one with the other
          // 451,424, so that a move can also break off between two pieces.
          await writeFile(path.join(place, 'files'), 'x'.repeat(1_500_000))
          return { name: 'work' }
        },
      }
    },
    findRepository: async () => null,
    async unpack(_carried, _source, { sessionId, note }) {
      const made = `/made/${sessionId}`
      // Noted before the step, and made only after it: a kill in between leaves a note of a folder
      // that doesn't exist. Removing that one must do no harm.
      await note(made)
      await life.step('unpack')
      target.made.add(made)
      return made
    },
    async remove(folder) {
      await life.step('remove')
      // Only folders that a move has made may go. On the source, the folder is the user's own.
      expect(name).toBe('target')
      target.made.delete(folder)
    },
  })

  let arrivals: ReturnType<typeof createArrivals>
  let departures: ReturnType<typeof createDepartures>
  let book: MoveBook
  const target = computer('target', (life) => {
    const folder = path.join(home, 'target')
    arrivals = createArrivals({
      owner,
      folder,
      sessions: sessionsOf('target', life),
      folders: foldersOf('target', life),
      log,
    })
  })
  const source = computer('source', (life) => {
    // Read from the disk at each start, so a restarted app knows only what was written before the
    // kill. The file lies outside the folder `source`, which has to be empty after a move.
    book = new MoveBook(path.join(home, 'moves.json'))
    departures = createDepartures({
      ...{ owner, book, folder: path.join(home, 'source'), log, patienceMs: 3000, pauseMs: 5 },
      sessions: sessionsOf('source', life),
      folders: foldersOf('source', life),
      nameOf: async () => 'Laptop',
      async askDevice(_, channel, [first, second]) {
        // A cut here means that the other computer never got the request. A cut at `hear` comes
        // after it has done the work, so the same request may reach it twice.
        await life.step(`ask ${channel}`)
        const there = target.life
        const answers = {
          [arrival.look.name]: () => arrivals.look(first),
          [arrival.put.name]: () => arrivals.put(first, 'desktop'),
          [arrival.take.name]: () => arrivals.take(first, 'desktop'),
          [arrival.settle.name]: () => arrivals.settle(first, second === true, 'desktop'),
        }
        // A killed target never answers, so its end has to fail the request, or the source would
        // wait forever. The error is one that `isPassing` accepts.
        const lost = there.killed.then(() => {
          throw new IpcError('DEVICE_LINK_NOT_CONNECTED', 'the other app began anew')
        })
        const answer = await Promise.race([answers[channel]?.(), lost])
        await life.step(`hear ${channel}`)
        return answer
      },
    })
  })
  source.stored.set('s1', { status: 'active', isHidden: false })
  target.start()
  source.start()
  return {
    source,
    target,
    now: () => ({ departures, book }),
    /** Nothing is on its way any more, and nobody waits for news. */
    async settled() {
      for (let tries = 0; tries < 1000; tries++) {
        await wait(10)
        // A failed or complete move is still open while the other computer has to hear how it
        // ended.
        const open = book
          .list()
          .filter(({ stage, isOpenThere }) => isOpenThere || !['complete', 'failed'].includes(stage))
        if (!open.length && !source.life.isOver && !target.life.isOver) return
      }
      throw new Error(`it is never over: ${JSON.stringify(book.list())}`)
    },
    /** On which computers a message would begin a turn. */
    awake: () => [
      ...(source.stored.get('s1')?.status === 'active' && !book.isElsewhere('s1') ? ['source'] : []),
      ...[...target.stored.values()].flatMap(({ status, isHidden }) =>
        status === 'active' && !isHidden ? ['target'] : [],
      ),
    ],
  }
}

interface Life {
  readonly killed: Promise<void>
  isOver: boolean
  step(step: string): Promise<void>
}

const order = { sessionId: 's1', deviceId: 'laptop', withPrivateFiles: false }

test.each(['kill', 'cut'] as const)(
  'with a %s at each step of a move, the task works on exactly one computer',
  async (fate) => {
    const outcomes: string[] = []
    // Each round takes two new computers and disturbs the step with the number `at`. If a move had
    // 40 steps, round 41 would count only to 40, disturb nothing and end the loop.
    for (let at = 1; ; at++) {
      let count = 0
      let hit = ''
      let isMoving = false
      const computers = await twoComputers((computer, step) => {
        // Counting comes last, so that steps before the move, and for a cut those that don't use
        // the line, get no number. As the count goes on after a hit, each round has only one.
        if (!isMoving || (fate === 'cut' && !/^(?:ask|hear)/.test(step)) || ++count !== at) return undefined
        hit = `${computer}: ${step}`
        return fate
      })
      // Lets both apps finish what they do at their start, so that those steps aren't counted.
      await wait(20)
      isMoving = true
      // Who is killed doesn't answer.
      await Promise.race([
        computers
          .now()
          .departures.start(order)
          .catch(() => {}),
        computers.source.life.killed,
      ])
      await computers.settled()
      // Neither none nor two may be awake. `hit` stands on both sides of these comparisons only so
      // that a failure names the step.
      const [one, ...others] = computers.awake()
      expect([hit, one, others]).toEqual([hit, expect.any(String), []])
      expect([hit, computers.source.stored.get('s1')?.status]).not.toEqual([hit, 'deleted'])
      // A folder made for a session that stays at the source has to be gone again, and a repeated
      // unpacking must not leave a second one.
      expect([hit, computers.target.made.size]).toEqual([hit, one === 'target' ? 1 : 0])
      // Nothing was disturbed in this round, so the session must have moved and left no files
      // behind. At least one disturbed round must have ended at the target, too.
      if (count < at) {
        expect(outcomes).toContain('target')
        expect(await readdir(computers.source.folder)).toEqual([])
        return expect(one).toBe('target')
      }
      outcomes.push(one ?? '')
      // A cut is waited out.
      if (fate === 'cut') expect([hit, one]).toEqual([hit, 'target'])
    }
  },
  120_000,
)

test('who cancels, or has an agent at work, keeps the session here', async () => {
  const computers = await twoComputers((_, step) => {
    // Cancels while the target is at work and the source waits for its answer. It isn't awaited,
    // as the step itself has to go on.
    if (step === 'unpack') void computers.now().departures.cancel('s1')
    return undefined
  })
  const { departures } = computers.now()
  await departures.start(order)
  expect(departures.list()).toMatchObject([{ stage: 'preparing', canCancel: true, deviceName: 'Laptop' }])
  await computers.settled()
  expect([computers.awake(), departures.list(), computers.target.made.size]).toEqual([['source'], [], 0])
})

test('what was stored there right before a kill goes when the session stays here', async () => {
  const computers = await twoComputers((_, step) => {
    if (step !== 'stored') return undefined
    // The cancel is under way before the target dies. After its restart, the target still has to
    // delete the session that it had stored.
    void computers.now().departures.cancel('s1')
    return 'kill'
  })
  await computers.now().departures.start(order)
  await computers.settled()
  expect(computers.awake()).toEqual(['source'])
  expect([...computers.target.stored.values()]).toMatchObject([{ status: 'deleted' }])
})

test('a moved session that can not be put away goes on only there all the same', async () => {
  // Fails each time, so the source keeps the session as active. `awake` leaves it out
  // nevertheless, because the book says that it is elsewhere.
  const computers = await twoComputers((_, step) => (step === 'to archived' ? 'cut' : undefined))
  await computers.now().departures.start(order)
  await computers.settled()
  expect(computers.awake()).toEqual(['target'])
})
