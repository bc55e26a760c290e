import type { VoiceFailure } from '@marnu/maker-shared/voice/recognition'
import { translate } from '../../../texts'

/** Why nobody listens, and what to do about it. */
export const describeVoiceFailure = ({ reason, detail = '', service }: VoiceFailure): string =>
  translate(`voice.failure.${reason}`, {
    detail,
    service: translate(service ? `voice.settings.names.${service}` : 'voice.settings.service'),
  })
