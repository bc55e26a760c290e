import chat from '../../../../resources/texts/zh-TW/chat.json'
import composer from '../../../../resources/texts/zh-TW/composer.json'
import database from '../../../../resources/texts/zh-TW/database.json'
import errors from '../../../../resources/texts/zh-TW/errors.json'
import frame from '../../../../resources/texts/zh-TW/frame.json'
import providers from '../../../../resources/texts/zh-TW/providers.json'
import sessions from '../../../../resources/texts/zh-TW/sessions.json'
import settings from '../../../../resources/texts/zh-TW/settings.json'
import window from '../../../../resources/texts/zh-TW/window.json'

/** Not merged yet: a page that loads them has what merges them. */
export default [errors, frame, window, settings, providers, sessions, chat, composer, database]
