import { shallowRef } from 'vue'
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

  async function refreshDeviceLists(): Promise<void> {
    const devices = await navigator.mediaDevices.enumerateDevices().catch(() => null)
    if (!devices) return
    cameras.value = itemsOf(devices, 'videoinput', 'Camera')
    microphones.value = itemsOf(devices, 'audioinput', 'Microphone')
    settings.cameraId ||= cameras.value[0]?.value ?? ''
    settings.microphoneId ||= microphones.value[0]?.value ?? ''
  }

  return { cameras, microphones, refreshDeviceLists }
}

const itemsOf = (devices: readonly MediaDeviceInfo[], kind: MediaDeviceKind, name: string): DeviceItem[] =>
  devices
    .filter(device => device.kind === kind)
    .map(({ deviceId, label }, index) => ({ value: deviceId, title: label || `${name} ${index + 1}` }))
