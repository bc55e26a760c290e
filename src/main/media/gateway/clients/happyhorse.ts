/*
 * Makes videos through the gateway in two steps: `submit` starts a task and answers its id, and
 * `poll` takes that id and translates the state of the task into running, succeeded or failed.
 * Both go through `askGateway`, which throws on refusals, so a failed state from `poll` is about
 * the task and not the request.
 */
import { recordOf, textOf } from '@marnu/maker-shared/records'
import { pathPart } from '../../generation/connection'
import { askGateway, type GatewayClientOptions, GatewayHttpError } from './gatewayHttp'
import type { VideoPoll, VideoProvider, VideoRequest } from './videoTypes'

const SUBMIT_PATH = '/api/v1/services/aigc/video-generation/video-synthesis'
const TASKS_PATH = '/api/v1/tasks'

export const createHappyhorseProvider = (options: GatewayClientOptions): VideoProvider => ({
  id: 'happyhorse',
  aliases: ['happyhorse'],
  capabilities: {
    durations: [5, 10, 15],
    resolutions: ['720p', '1080p'],
    ratios: ['16:9', '9:16', '1:1', '4:3', '3:4'],
    fps: [],
    maxImagesByRefMode: { reference_image: 1, frames: 1 },
    supportsAudio: false,
  },
  isOfFamily: (modelId) => /happyhorse/i.test(modelId),
  async submit(request, signal) {
    const { model, prompt, images } = request
    // Only the first picture is sent, in keeping with the limit of one in `capabilities`.
    const [picture] = images
    const parameters = buildParameters(request)
    const body = {
      model,
      input: { prompt, ...(picture && { img_url: picture }) },
      ...(parameters && { parameters }),
    }
    // The header asks for a task that runs on its own, so the answer brings an id instead of the
    // film.
    const answer = await askGateway(options, SUBMIT_PATH, { body, headers: { 'X-DashScope-Async': 'enable' }, signal })
    const taskId = textOf(recordOf(recordOf(answer).output).task_id)
    if (taskId) return taskId
    // Failing statuses have thrown before this, so 200 stands for an accepted request whose answer
    // lacks the id.
    throw new GatewayHttpError('Pelim Gateway has named no video task', 200, answer)
  },
  async poll(taskId, signal) {
    return readPoll(await askGateway(options, `${TASKS_PATH}/${pathPart(taskId)}`, { signal }))
  },
})

/** Undefined where nothing was wished. */
export function buildParameters({ resolution, ratio, duration }: Omit<VideoRequest, 'model' | 'prompt'>) {
  // Empty values and a duration of 0 are left out. A resolution of `720p` and a duration of 5
  // become `720P` and 5, with no ratio.
  const parameters = {
    ...(resolution && { resolution: resolution.toUpperCase() }),
    ...(ratio && { ratio }),
    ...(duration && { duration }),
  }
  // With undefined, `submit` leaves the field out rather than sending an empty object.
  return Object.keys(parameters).length ? parameters : undefined
}

function readPoll(answer: unknown): VideoPoll {
  const output = recordOf(recordOf(answer).output)
  const { task_status: status, video_url: url, message, code } = output
  // Success needs an address as well; without one the next line ends the task as failed, so nobody
  // goes on polling a finished one.
  if (status === 'SUCCEEDED' && textOf(url)) return { state: 'succeeded', url: String(url) }
  if (status === 'SUCCEEDED') return { state: 'failed', error: 'the service has made a film and names no file' }
  // "UNKNOWN": the service has forgotten the task.
  if (!['FAILED', 'CANCELED', 'UNKNOWN'].includes(String(status))) return { state: 'running' }
  // Reached only by the three final states above; anything else, even a missing status, counts as
  // running. A canceled task with neither message nor code gives the error `CANCELED`.
  return { state: 'failed', error: textOf(message) ?? textOf(code) ?? String(status) }
}
