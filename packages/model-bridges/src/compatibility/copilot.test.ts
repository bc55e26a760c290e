/*
 * Feeds copilotHeaders with bodies of all three protocols and checks who is named as the initiator
 * and whether a picture is announced.
 */
import { expect, test } from 'vitest'
import { copilotHeaders } from './copilot'

const said = { role: 'user', content: 'hi' }
/**
 * The role is user, yet it must count as the agent's. Its picture lies inside the result, so it is
 * found only by searching nested content.
 */
const result = { role: 'user', content: [{ type: 'tool_result', content: [{ type: 'image' }] }] }

test.each([
  ['a message', { messages: [said] }, 'user', false],
  ['a result in Messages, with a picture', { messages: [said, result] }, 'agent', true],
  ['a result in Chat', { messages: [said, { role: 'tool', content: 'ok' }] }, 'agent', false],
  ['a result in Responses', { input: [said, { type: 'function_call_output', output: 'ok' }] }, 'agent', false],
  ['a picture', { input: [{ role: 'user', content: [{ type: 'input_image' }] }] }, 'user', true],
  ['a plain text', { input: 'hi' }, 'user', false],
])('Copilot is told of %s who has said it', (_, body, initiator, hasPicture) => {
  const { 'x-initiator': by, 'copilot-vision-request': vision } = copilotHeaders(body)
  expect([by, vision === 'true']).toEqual([initiator, hasPicture])
})
