/*
 * Checks what a page sends as a login step before the login flow sees it. The field type selects
 * one schema, and whatever fits none is refused with INVALID_PARAMS.
 */
import type { LoginAction } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import * as z from 'zod'

/**
 * Between 1 and 500 characters, so an empty field is refused.
 */
const text = z.string().min(1).max(500)

const actionSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('discover'), email: text }),
  z.object({ type: z.literal('find-organization'), organization: text }),
  z.object({
    type: z.literal('request-code'),
    kind: z.literal('email'),
    identifier: text,
    captchaToken: z.string().min(1).max(16_384).optional(),
  }),
  z.object({ type: z.literal('verify-code'), code: z.string().min(1).max(64) }),
  z.object({ type: z.literal('open-browser'), kind: z.enum(['social', 'sso']), id: text }),
  z.object({ type: z.literal('choose-membership'), membershipId: text }),
  z.object({ type: z.literal('stay-personal') }),
  z.object({ type: z.literal('cancel') }),
])

/** What the sign-in page asks for. */
export function readLoginAction(value: unknown): LoginAction {
  // A failed parse leaves data undefined instead of throwing. Each accepted action is an object,
  // so the fallback cannot catch a valid one.
  const { data } = actionSchema.safeParse(value)
  return data ?? throwIpcError('INVALID_PARAMS', 'there is no such step of a sign-in')
}
