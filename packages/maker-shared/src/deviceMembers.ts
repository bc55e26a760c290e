export interface DeviceMember {
  readonly deviceId: string
  /** What the provider is called there. */
  readonly providerId: string
}

/** How a provider on another computer of the account stands among those of this one. No id of these has a ":". */
export const deviceMemberKey = ({ deviceId, providerId }: DeviceMember): string => `device:${deviceId}:${providerId}`

/** Undefined for a provider of this computer. */
export function readDeviceMember(key: string): DeviceMember | undefined {
  const [, deviceId, providerId] = /^device:([\w.:-]{1,128}):([\w.-]{1,128})$/.exec(key) ?? []
  return deviceId && providerId ? { deviceId, providerId } : undefined
}
