import chat from '../../../../resources/texts/en/chat.json'
import composer from '../../../../resources/texts/en/composer.json'
import database from '../../../../resources/texts/en/database.json'
import errors from '../../../../resources/texts/en/errors.json'
import frame from '../../../../resources/texts/en/frame.json'
import providers from '../../../../resources/texts/en/providers.json'
import sessions from '../../../../resources/texts/en/sessions.json'
import settings from '../../../../resources/texts/en/settings.json'
import window from '../../../../resources/texts/en/window.json'
import { mergeTexts } from './merge'

export default mergeTexts(errors, frame, window, settings, providers, sessions, chat, composer, database)
