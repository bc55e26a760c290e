import chat from '../../../../resources/texts/ko/chat.json'
import composer from '../../../../resources/texts/ko/composer.json'
import database from '../../../../resources/texts/ko/database.json'
import errors from '../../../../resources/texts/ko/errors.json'
import frame from '../../../../resources/texts/ko/frame.json'
import providers from '../../../../resources/texts/ko/providers.json'
import sessions from '../../../../resources/texts/ko/sessions.json'
import settings from '../../../../resources/texts/ko/settings.json'
import window from '../../../../resources/texts/ko/window.json'

/** Not merged yet: a page that loads them has what merges them. */
export default [errors, frame, window, settings, providers, sessions, chat, composer, database]
