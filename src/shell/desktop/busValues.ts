import type { Bus, BusReply, MethodHandler } from './dbus'

/** A value with its type, as the bus library writes it. */
export type Variant = readonly [signature: string, value: unknown]

/** The value inside a received variant, unwrapped through all its layers; undefined when it is none. */
export function variantValue(received: unknown): unknown {
  let value = received
  // A received variant is the parsed signature (a list of type nodes) and a list with the one value.
  while (Array.isArray(value) && value.length === 2 && isTypeTree(value[0]) && Array.isArray(value[1]))
    value = value[1][0]
  return value === received ? undefined : value
}

function isTypeTree(value: unknown): boolean {
  const first: unknown = Array.isArray(value) ? value[0] : undefined
  return typeof first === 'object' && first !== null && 'type' in first && 'child' in first
}

/** A received a{sv} as a map of plain values. */
export function dictionary(received: unknown): ReadonlyMap<string, unknown> {
  const entries = Array.isArray(received) ? received : []
  return new Map(
    entries.flatMap((entry): [string, unknown][] =>
      Array.isArray(entry) && typeof entry[0] === 'string' ? [[entry[0], variantValue(entry[1])]] : [],
    ),
  )
}

export async function readProperty(
  bus: Bus,
  target: { readonly destination: string; readonly path: string; readonly interface: string },
  name: string,
): Promise<unknown> {
  const [value] = await bus.call({
    destination: target.destination,
    path: target.path,
    interface: 'org.freedesktop.DBus.Properties',
    member: 'Get',
    signature: 'ss',
    body: [target.interface, name],
  })
  return variantValue(value)
}

/** Serves one object whose properties are read only. */
export function objectHandler(
  interfaceName: string,
  properties: () => Readonly<Record<string, Variant>>,
  methods: (member: string, body: readonly unknown[]) => BusReply | null | Promise<BusReply | null>,
): MethodHandler {
  return (calledInterface, member, body) => {
    if (calledInterface === 'org.freedesktop.DBus.Peer' && member === 'Ping') return {}
    if (calledInterface !== 'org.freedesktop.DBus.Properties') {
      return calledInterface === interfaceName || !calledInterface ? methods(member, body) : null
    }
    if (member === 'GetAll') return { signature: 'a{sv}', body: [Object.entries(properties())] }
    const value = member === 'Get' ? properties()[String(body[1])] : undefined
    return value ? { signature: 'v', body: [value] } : null
  }
}
