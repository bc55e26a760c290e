import chat from '../../../../resources/texts/ko/chat.json'
import composer from '../../../../resources/texts/ko/composer.json'
import database from '../../../../resources/texts/ko/database.json'
import errors from '../../../../resources/texts/ko/errors.json'
import frame from '../../../../resources/texts/ko/frame.json'
import providers from '../../../../resources/texts/ko/providers.json'
import sessions from '../../../../resources/texts/ko/sessions.json'
import settings from '../../../../resources/texts/ko/settings.json'
import window from '../../../../resources/texts/ko/window.json'
import { mergeTexts } from './merge'

export default mergeTexts(errors, frame, window, settings, providers, sessions, chat, composer, database)
