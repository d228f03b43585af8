/** Tests run by hand see the protocol's schemas as they are now, too. */
export { generateProtocol as setup } from '../build/protocol.ts'
