/** Carries what the endpoint file says, so that only those who may read that file reach the device. */
export const TOKEN_HEADER = 'quillstead-device-token'
