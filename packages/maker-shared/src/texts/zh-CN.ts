import chat from '../../../../resources/texts/zh-CN/chat.json'
import composer from '../../../../resources/texts/zh-CN/composer.json'
import database from '../../../../resources/texts/zh-CN/database.json'
import errors from '../../../../resources/texts/zh-CN/errors.json'
import frame from '../../../../resources/texts/zh-CN/frame.json'
import providers from '../../../../resources/texts/zh-CN/providers.json'
import sessions from '../../../../resources/texts/zh-CN/sessions.json'
import settings from '../../../../resources/texts/zh-CN/settings.json'
import window from '../../../../resources/texts/zh-CN/window.json'

/** Not merged yet: a page that loads them has what merges them. */
export default [errors, frame, window, settings, providers, sessions, chat, composer, database]
