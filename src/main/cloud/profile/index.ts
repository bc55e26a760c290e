/*
 * Provides the handlers for choosing a picture and for mail about a bill. It connects the checks
 * of the neighbouring modules with the dialogs, the session, the codec and the opener, which those
 * modules do not import themselves.
 */
import type { accountChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { Shell } from '../../../shell/types'
import type { HandlersOf } from '../../foundation/router'
import type { HostText } from '../../foundation/types'
import type { LoadCodec } from '../../media'
import type { AccountSession } from '../signIn/accountSession'
import { AVATAR_EXTENSIONS, AVATAR_SOURCE_MAX_BYTES, chooseAvatarFile } from './avatarFile'
import { isAllowedBillingMailto } from './billingMail'

/** Large enough for every screen. */
const STANDARD_RANGE = { maxEdge: 4096, qualities: [95], hardCap: AVATAR_SOURCE_MAX_BYTES }

/**
 * Taken from the channel definition, so the compiler complains when a handler is missing or does
 * not match.
 */
type Served = Pick<(typeof accountChannels)['account'], 'chooseAvatar' | 'billingMail'>

export interface ProfileOptions {
  readonly shell: Pick<Shell, 'dialogs' | 'opener'>
  readonly session: Pick<AccountSession, 'current'>
  readonly loadCodec: LoadCodec
  readonly t: HostText
  readonly billingSupportEmail: string | null
}

/** What users do with their own account beside signing in. */
export function serveProfile(options: ProfileOptions): HandlersOf<Served> {
  const { shell, session, loadCodec, t, billingSupportEmail } = options
  return {
    chooseAvatar: (caller) =>
      chooseAvatarFile({
        // Called before the file dialog opens, so nobody picks a file in vain.
        requireUser: () => session.current() ?? throwIpcError('PRECONDITION_FAILED', 'nobody is signed in'),
        // Only a caller that is a window can be the parent of the dialog; for others the spread of
        // false adds nothing.
        askForFile: () =>
          shell.dialogs.openFile({
            ...(caller.kind === 'window' && { parent: caller.window }),
            filters: [{ name: t('account.picture.files'), extensions: AVATAR_EXTENSIONS }],
          }),
        // Of these files only AVIF is made for more light than a usual screen has.
        async toStandardRange(picture) {
          if (picture.mimeType !== 'image/avif') return picture
          // The codec is loaded for AVIF alone. If there is none, or it gives no result, the
          // picture goes on unchanged; either way chooseAvatarFile checks its size again
          // afterwards.
          const encoded = await (await loadCodec())?.encode(Buffer.from(picture.data), STANDARD_RANGE)
          return encoded ? { data: encoded.data, mimeType: encoded.mediaType } : picture
        },
      }),
    billingMail: {
      getAddress: () => billingSupportEmail,
      async open(_caller, link) {
        // The check comes first, so a refused link never reaches the opener. The page sees the
        // same false as when opening fails.
        if (!isAllowedBillingMailto(link, billingSupportEmail)) return false
        return shell.opener.openExternal(link).then(
          () => true,
          () => false, // there is no mail program
        )
      },
    },
  }
}
