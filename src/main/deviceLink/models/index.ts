import { deviceModelChannels } from '@marnu/maker-shared/channels'
import type { RunChannels } from '../agents/overLine'

export { answerDevices } from '../agents/answerDevices'
export { runsOver, tellRunAnswer } from '../agents/overLine'
export { type DeviceModelRequest, requestFromDevice } from './requestFromDevice'
export { createModelServing } from './serving'

/** For `runsOver`: model requests go by these. */
export const MODEL_REQUESTS: RunChannels = {
  channels: deviceModelChannels.deviceModels,
  tooOld: 'Marnu on the other computer is too old to answer for this computer.',
}
