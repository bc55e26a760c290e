/*
 * Turns a request by name, with unchecked arguments, into a call on an agent session. The name
 * picks a table entry, whose schema checks the arguments before the handle is touched.
 */
import * as z from 'zod'
import type { AgentSessionHandle } from '../../../engine/types'

/** What another computer may want of its agent beside sending messages, each with what it says to it. */
const text = z.string().max(512)
const anyText = z.string().max(1024 * 1024)

type Operation = (handle: AgentSessionHandle, args: unknown) => unknown

/**
 * Hides each entry's argument types behind one signature. `parse` throws on a mismatch, so `run`
 * is never reached with bad arguments.
 */
const operation =
  <Args extends z.ZodType>(args: Args, run: (handle: AgentSessionHandle, args: z.output<Args>) => unknown): Operation =>
  (handle, given) =>
    run(handle, args.parse(given))

/**
 * Keys must equal the handle's method names, as `operationsOf` looks them up there. Tuples fix the
 * count too: `setModel` takes `["m", null]` but refuses `["m"]`.
 */
const OPERATIONS: Readonly<Record<string, Operation>> = {
  setModel: operation(z.tuple([text, text.nullable()]), (handle, [model, provider]) =>
    handle.setModel?.(model, provider),
  ),
  setEffort: operation(z.tuple([text.nullable()]), (handle, [effort]) => handle.setEffort?.(effort)),
  setFastMode: operation(z.tuple([z.boolean()]), (handle, [isFast]) => handle.setFastMode?.(isFast)),
  setPlanMode: operation(z.tuple([z.boolean()]), (handle, [isOn]) => handle.setPlanMode?.(isOn)),
  requestGracefulStop: operation(z.tuple([]), (handle) => handle.requestGracefulStop?.()),
  stopBackgroundTask: operation(z.tuple([text]), (handle, [task]) => handle.stopBackgroundTask?.(task)),
  readTaskOutput: operation(z.tuple([text]), (handle, [task]) => handle.readTaskOutput?.(task)),
  resumeBackgroundTask: operation(z.tuple([text, anyText]), (handle, [task, prompt]) =>
    handle.resumeBackgroundTask?.(task, prompt),
  ),
  compactSession: operation(z.tuple([anyText.nullable()]), (handle, [instructions]) =>
    handle.compactSession?.(instructions ?? undefined),
  ),
}

export const operationsOf = (handle: AgentSessionHandle): readonly string[] =>
  Object.keys(OPERATIONS).filter((name) => name in handle)

export async function operate(handle: AgentSessionHandle, name: string, args: unknown): Promise<unknown> {
  // Inherited names such as "toString" don't count as operations.
  if (!Object.hasOwn(OPERATIONS, name)) throw new Error(`an agent can't be asked for "${name}"`)
  // A method that the handle lacks gives null, like one that returns nothing.
  return (await OPERATIONS[name]?.(handle, args)) ?? null
}
