/*
 * Answers requests for pictures and films with fixed bytes, and hands out guides that describe how
 * a model is to be called. Pictures come in the answer itself or as an address to fetch. A film
 * begins as a task, is asked about by its id, and is fetched from `/files/:name` once it is done.
 * No task moves on by itself: `film` and `refusal` in the shared state decide about all tasks at
 * once. `offer` has to be called before the gateway's list contains these models.
 */
import type { IncomingHttpHeaders, ServerResponse } from 'node:http'
import type { Answer, AskedRequest, Routes } from './state'
import { refuse } from './state'

/** What this part needs of the gateway: who may ask, and its list of models. */
export interface GatewayKeys {
  accepts(headers: IncomingHttpHeaders): boolean
  /**
   * The property is readonly but the array isn't: `offer` pushes into it, and the gateway's own
   * list of models shows the additions.
   */
  readonly models: Record<string, unknown>[]
}

const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)
/** Only its first box, by which players know it. */
const FILM = Buffer.from('\0\0\0\x14ftypisom\0\0\0\0isom', 'latin1')

/**
 * The second argument set to false describes a model that takes text alone.
 */
const textTo = (kind: string, alsoPictures = true) => ({
  input: alsoPictures ? ['text', 'image'] : ['text'],
  output: [kind],
})

/** One for each way in which a model can be reached. */
const MODELS = [
  { id: 'studio/painter', name: 'Painter', mode: 'image_generation', modalities: textTo('image') },
  { id: 'studio/sketcher', name: 'Sketcher', mode: 'image_generation', modalities: textTo('image', false) },
  { id: 'studio/director', name: 'Director', mode: 'video_generation', modalities: textTo('video') },
  { id: 'studio/seedance-1-0', name: 'Seedance', mode: 'video_generation', modalities: textTo('video') },
  { id: 'studio/happyhorse-1', name: 'Happyhorse', mode: 'video_generation', modalities: textTo('video') },
]

const prompt = { type: 'string', description: 'What is to be seen.' }
const common = { instructions: 'Say all that is to be seen.', officialDocs: 'https://docs.example/models' }

/**
 * The path under `media` has to fit what `POST /v1/sketches` answers: `results`, `*`, `address`
 * leads through `{ results: [{ address }] }` to each address. Change the two together.
 */
const sketcher = {
  ...common,
  capability: 'image.generate',
  request: { path: '/v1/sketches', bodyModelPath: ['model'], maxRequestBytes: 1_000_000 },
  response: { mode: 'sync', media: [{ path: ['results', '*', 'address'], encoding: 'url', kind: 'image' }] },
  exampleBody: { model: 'studio/sketcher', prompt: 'A boat' },
  inputSchema: { type: 'object', properties: { model: { type: 'string' }, prompt }, required: ['model', 'prompt'] },
}

/**
 * Describes a task that is polled. `taskIdPath` fits the `{ task: { id } }` that `POST /v1/films`
 * answers, and the poll's paths fit `GET /v1/films/:id`. That route can also answer `running`,
 * which is in neither `succeeded` nor `failed`.
 */
const director = {
  ...common,
  capability: 'video.generate',
  request: {
    path: '/v1/films',
    headers: { 'X-Film-Async': 'enable' },
    bodyModelPath: ['model'],
    maxRequestBytes: 10_000_000,
  },
  response: {
    mode: 'async',
    taskIdPath: ['task', 'id'],
    poll: {
      path: '/v1/films/{taskId}',
      statusPath: ['task', 'state'],
      succeeded: ['done'],
      failed: ['failed'],
      media: [{ path: ['task', 'film'], encoding: 'url', kind: 'video' }],
    },
  },
  exampleBody: { model: 'studio/director', prompt: 'A boat leaves.', duration: 5 },
  inputSchema: {
    type: 'object',
    properties: {
      prompt,
      duration: { type: 'integer', enum: [5, 10] },
      mood: { type: 'string', enum: ['calm', 'wild'] },
    },
    required: ['prompt'],
  },
}

const guideOf = (modelId: string, guideId: string, operations: readonly unknown[]) => ({
  modelId,
  guide: { schemaVersion: 1, guideId, revision: 'r1', connection: { providerId: 'pelim' }, operations },
})

/** By OpenAI's protocol, which the app also speaks without a guide. */
const painter = (capability: string, path: string) => ({
  ...sketcher,
  capability,
  request: { ...sketcher.request, path },
  response: { mode: 'sync', media: [{ path: ['data', '*', 'b64_json'], encoding: 'base64', kind: 'image' }] },
})

export type GatewayMediaState = ReturnType<typeof createGatewayMediaState>

export function createGatewayMediaState(gateway: GatewayKeys) {
  const tasks = new Map<string, { readonly model: unknown }>()
  return {
    /** Puts the models that make pictures and films into the gateway's list. */
    offer: () => void gateway.models.push(...MODELS),
    guides: [
      guideOf('studio/painter', 'marnu-request-image', [
        painter('image.generate', '/v1/images/generations'),
        painter('image.edit', '/v1/images/edits'),
      ]),
      guideOf('studio/sketcher', 'sketches', [sketcher]),
      guideOf('studio/director', 'films', [director, { ...director, capability: 'video.image_to_video' }]),
    ] as { modelId: string; guide: unknown }[],
    tasks,
    /** What has cost money, the latest last. */
    paid: [] as { readonly path: string; readonly headers: IncomingHttpHeaders; readonly text: string }[],
    picture: PICTURE,
    /** Films are at work until there is one. */
    film: null as Buffer | null,
    // Works through `this`, so it must be called on the state object and not passed around on its
    // own. The film stays set, so tasks begun later are done from the start.
    finishFilms(film: Buffer = FILM) {
      this.film = film
    },
    /** Why the films that are at work will never be there. */
    refusal: null as string | null,
    /** How the next files come; after that as they are. */
    nextFiles: [] as ('elsewhere' | 'cut' | 'gone')[],
    /** Where the answers say that the files are; here, when it is null. */
    fileAddress: null as string | null,
  }
}

/** Guides, pictures and films of the gateway. */
export function gatewayMediaRoutes(media: GatewayMediaState, gateway: GatewayKeys): Routes {
  // Besides checking the key, hands on the parts that were captured from the path, such as a
  // task's id.
  const withKey = (answer: (request: AskedRequest, ...parts: string[]) => Answer) => {
    return (request: AskedRequest, ...parts: string[]) =>
      gateway.accepts(request.headers)
        ? answer(request, ...parts)
        : { status: 401, body: { error: { message: 'invalid key' } } }
  }
  // Runs only after the key was accepted. A planned `hang` or `status` fault comes before the
  // route, so such requests are not in the list, while an answer that is `cut` is.
  const pay = ({ path, headers, text }: AskedRequest) => media.paid.push({ path, headers, text })
  // Built from the caller's `host` header, so the address leads back to the server that was asked.
  // A set `fileAddress` is used whole, without the name.
  const addressOf = ({ headers }: AskedRequest, name: string) =>
    media.fileAddress ?? `http://${headers.host}/files/${name}?signature=secret-of-the-file`

  // Doesn't look at the body: generations and edits get the same picture, the one set at that
  // moment.
  const makePicture = withKey((request) => {
    pay(request)
    return { body: { created: 1, data: [{ b64_json: media.picture.toString('base64') }] } }
  })
  // Each protocol passes its own wrapping of the id; counting, paying and storing are the same for
  // all.
  const beginFilm = (answer: (id: string) => unknown) =>
    withKey((request) => {
      pay(request)
      // The first task is `film-1`, the next `film-2`. The number comes from the size of the map,
      // so taking an entry out of `tasks` would make a later id collide: with `film-1` removed
      // from two, the next is `film-2` again.
      const id = `film-${media.tasks.size + 1}`
      media.tasks.set(id, { model: request.body.model })
      return { body: answer(id) }
    })
  // Works out one of three states, which each protocol then puts in its own words: `done` becomes
  // `succeeded` in one and `SUCCEEDED` in another.
  const tellFilm = (answer: (state: 'running' | 'done' | 'failed', url: string, reason: string) => unknown) =>
    withKey((request, id = '') => {
      if (!media.tasks.has(id)) return { status: 404, body: { error: { message: `there is no task ${id}` } } }
      // A refusal wins over a finished film. An empty refusal counts as none, whereas an empty
      // buffer counts as a film.
      const state = media.refusal ? 'failed' : media.film ? 'done' : 'running'
      // The address is given in each state, even while running or failed, so only the state tells
      // whether the film is there.
      return { body: answer(state, addressOf(request, 'film.mp4'), media.refusal ?? '') }
    })

  return {
    'GET /api/model-access/invocation-guide': ({ query }) => {
      // Without a `modelId` in the query nothing matches, and the answer is 404, as it is for
      // models that are offered but have no guide, such as `studio/happyhorse-1`.
      const body = media.guides.find(({ modelId }) => modelId === query.get('modelId'))
      return body ? { body } : refuse(404, 'MEDIA_INVOCATION_GUIDE_NOT_FOUND')
    },
    'GET /api/model-access/invocation-guides': () => ({ body: { guides: media.guides } }),
    'POST /v1/images/generations': makePicture,
    'POST /v1/images/edits': makePicture,
    'POST /v1/sketches': withKey((request) => {
      // The name ends in `.png`, by which the file route knows to send the picture.
      pay(request)
      return { body: { results: [{ address: addressOf(request, 'sketch.png') }] } }
    }),
    'POST /v1/films': beginFilm((id) => ({ task: { id } })),
    'GET /v1/films/:id': tellFilm((state, film, message) => ({ task: { state, film }, error: { message } })),
    'POST /contents/generations/tasks': beginFilm((id) => ({ id })),
    'GET /contents/generations/tasks/:id': tellFilm((state, video_url, message) => ({
      status: { running: 'running', done: 'succeeded', failed: 'failed' }[state],
      content: { video_url },
      error: { message },
    })),
    'POST /api/v1/services/aigc/video-generation/video-synthesis': beginFilm((task_id) => ({ output: { task_id } })),
    'GET /api/v1/tasks/:id': tellFilm((state, video_url, message) => ({
      output: {
        task_status: { running: 'RUNNING', done: 'SUCCEEDED', failed: 'FAILED' }[state],
        video_url,
        message,
      },
    })),
    'GET /files/:name': (request, name = '') => {
      // Each request for a file uses up one entry, whatever its name. With `['gone']` the first
      // request gets 410 and the second the file.
      const how = media.nextFiles.shift()
      if (how === 'gone') return refuse(410, 'GONE')
      // The request that follows the redirect takes the next entry in turn: `['elsewhere', 'cut']`
      // redirects once and then breaks off.
      if (how === 'elsewhere') return { status: 302, headers: { location: addressOf(request, name) } }
      // Any name that doesn't end in `.png` gets the film, or the built-in one while none is
      // finished.
      const bytes = name.endsWith('.png') ? media.picture : (media.film ?? FILM)
      return { write: (response) => sendFile(response, bytes, how === 'cut') }
    },
  }
}

async function sendFile(response: ServerResponse, bytes: Buffer, isCut: boolean): Promise<void> {
  // States the full length even when the file will be cut, so that the client can notice that
  // bytes are missing.
  response.writeHead(200, { 'content-type': 'application/octet-stream', 'content-length': bytes.length })
  // Destroys the connection only once the half has been written, or it might not arrive. An odd
  // length is rounded down: of 21 bytes, 10 are sent.
  if (isCut) response.write(bytes.subarray(0, bytes.length / 2), () => response.destroy())
  else response.end(bytes)
}
