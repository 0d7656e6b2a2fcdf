import { shallowRef, type ShallowRef } from 'vue'
import type { RecorderSettings } from './recordingModes'

export interface DeviceItem {
  /** The device's id. */
  value: string
  title: string
}

/** The cameras and microphones of this machine. The browser names them only once a capture was allowed. */
export function useDeviceLists(settings: RecorderSettings) {
  const cameras = shallowRef<readonly DeviceItem[]>([])
  const microphones = shallowRef<readonly DeviceItem[]>([])

  /** Answers the names of chosen devices that are gone. The first of those that are left takes their place. */
  async function refreshDeviceLists(): Promise<string[]> {
    const devices = await navigator.mediaDevices.enumerateDevices().catch(() => null)
    if (!devices) return []
    return [
      ...update(cameras, 'cameraId', itemsOf(devices, 'videoinput', 'Camera')),
      ...update(microphones, 'microphoneId', itemsOf(devices, 'audioinput', 'Microphone')),
    ]
  }

  function update(
    list: ShallowRef<readonly DeviceItem[]>,
    setting: 'cameraId' | 'microphoneId',
    items: readonly DeviceItem[],
  ): string[] {
    const chosen = list.value.find(({ value }) => value === settings[setting])
    const isNamed = items.every(({ value }) => value !== '')
    const isGone = chosen && isNamed && !items.some(({ value }) => value === chosen.value)
    list.value = items
    if (isGone) settings[setting] = ''
    settings[setting] ||= items[0]?.value ?? ''
    return isGone ? [chosen.title] : []
  }

  return { cameras, microphones, refreshDeviceLists }
}

const itemsOf = (devices: readonly MediaDeviceInfo[], kind: MediaDeviceKind, name: string): DeviceItem[] =>
  devices
    .filter(device => device.kind === kind)
    .map(({ deviceId, label }, index) => ({ value: deviceId, title: label || `${name} ${index + 1}` }))
