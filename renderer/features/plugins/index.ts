/** What others take of the plug-ins on this device. */
export {
  isDeviceCapabilityEnabled,
  refreshDeviceCapabilityContributions,
  useDeviceCapabilityContributions,
  type DeviceCapabilityContribution,
} from './device-capabilities.ts'
