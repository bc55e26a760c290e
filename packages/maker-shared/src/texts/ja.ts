import chat from '../../../../resources/texts/ja/chat.json'
import composer from '../../../../resources/texts/ja/composer.json'
import database from '../../../../resources/texts/ja/database.json'
import errors from '../../../../resources/texts/ja/errors.json'
import frame from '../../../../resources/texts/ja/frame.json'
import providers from '../../../../resources/texts/ja/providers.json'
import sessions from '../../../../resources/texts/ja/sessions.json'
import settings from '../../../../resources/texts/ja/settings.json'
import window from '../../../../resources/texts/ja/window.json'

/** Not merged yet: a page that loads them has what merges them. */
export default [errors, frame, window, settings, providers, sessions, chat, composer, database]
