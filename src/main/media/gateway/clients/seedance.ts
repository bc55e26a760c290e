import { recordOf, textOf } from '@marnu/maker-shared/records'
import { pathPart } from '../../generation/connection'
import { askGateway, type GatewayClientOptions, GatewayHttpError } from './gatewayHttp'
import type { VideoCapabilities, VideoPoll, VideoProvider, VideoRequest } from './videoTypes'

const TASKS_PATH = '/contents/generations/tasks'

const CAPABILITIES: VideoCapabilities = {
  durations: [5, 10],
  resolutions: ['480p', '720p', '1080p'],
  ratios: ['16:9', '9:16', '1:1', '4:3', '3:4', '21:9'],
  fps: [24],
  maxImagesByRefMode: { reference_image: 4, frames: 2 },
  supportsAudio: true,
}

/** The families whose tasks are spoken to in the same way. */
export function createSeedanceProviders(options: GatewayClientOptions): readonly VideoProvider[] {
  const create = (id: string, capabilities: VideoCapabilities, isOfFamily: (id: string) => boolean): VideoProvider => ({
    id,
    aliases: [id],
    capabilities,
    isOfFamily,
    async submit(request, signal) {
      const answer = await askGateway(options, TASKS_PATH, { body: buildSeedanceBody(request, capabilities), signal })
      const taskId = textOf(recordOf(answer).id)
      if (taskId) return taskId
      throw new GatewayHttpError('Pelim Gateway has named no video task', 200, answer)
    },
    async poll(taskId, signal) {
      return readPoll(await askGateway(options, `${TASKS_PATH}/${pathPart(taskId)}`, { signal }))
    },
  })
  const isNewer = (modelId: string) => /seedance-2[.-]5/i.test(modelId)
  return [
    create('seedance', CAPABILITIES, (modelId) => /seedance/i.test(modelId) && !isNewer(modelId)),
    create('seedance-2.5', { ...CAPABILITIES, ratios: [...CAPABILITIES.ratios, 'adaptive'] }, isNewer),
  ]
}

export function buildSeedanceBody(request: VideoRequest, { durations, resolutions, ratios }: VideoCapabilities) {
  const { model, duration = durations[0], resolution = resolutions[1], ratio = ratios[0], audio } = request
  return {
    model,
    content: buildSeedanceContent(request),
    duration,
    resolution: resolution?.toLowerCase(),
    // The service takes that of the picture by itself.
    ...(ratio !== 'adaptive' && { ratio }),
    ...(audio !== undefined && { generate_audio: audio }),
  }
}

/** Of other pictures than the first and the last moment nothing is sent. */
export function buildSeedanceContent({ prompt, images, refMode }: VideoRequest) {
  const roles = refMode === 'reference_image' ? images.map(() => refMode) : ['first_frame', 'last_frame']
  const pictures = roles.flatMap((role, index) => {
    const url = images[index]
    return url === undefined ? [] : [{ type: 'image_url', image_url: { url }, role }]
  })
  return [{ type: 'text', text: prompt }, ...pictures]
}

function readPoll(answer: unknown): VideoPoll {
  const { status, content, error } = recordOf(answer)
  const url = textOf(recordOf(content).video_url)
  if (status === 'succeeded' && url) return { state: 'succeeded', url }
  if (status === 'succeeded') return { state: 'failed', error: 'the service has made a film and names no file' }
  if (!['failed', 'cancelled', 'expired'].includes(String(status))) return { state: 'running' }
  return { state: 'failed', error: textOf(recordOf(error).message) ?? String(status) }
}
