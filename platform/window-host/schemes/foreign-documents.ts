/**
 * For every document that isn't the application's: it may use its own picture and sound, and nothing beyond. Most of
 * this the engine would refuse anyway, but for devices and the screen it brings up pickers of its own.
 */
export const FOREIGN_DOCUMENT_POLICY = {
  name: 'permissions-policy',
  value: [
    'accelerometer',
    'bluetooth',
    'browsing-topics',
    'camera',
    'captured-surface-control',
    'clipboard-read',
    'compute-pressure',
    'digital-credentials-create',
    'digital-credentials-get',
    'display-capture',
    'geolocation',
    'gyroscope',
    'hid',
    'identity-credentials-get',
    'idle-detection',
    'local-fonts',
    'local-network',
    'local-network-access',
    'loopback-network',
    'magnetometer',
    'microphone',
    'midi',
    'on-device-speech-recognition',
    'otp-credentials',
    'payment',
    'publickey-credentials-create',
    'publickey-credentials-get',
    'screen-wake-lock',
    'serial',
    'speaker-selection',
    'storage-access',
    'usb',
    'window-management',
    'xr-spatial-tracking',
  ]
    .map((feature) => `${feature}=()`)
    .join(', '),
}
