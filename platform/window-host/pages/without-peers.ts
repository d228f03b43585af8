/**
 * Begins every document, in the page's own world: connections between browsers would reach every port of this computer,
 * whatever a policy says.
 */
export const WITHOUT_PEERS = 'delete window.RTCPeerConnection; delete window.webkitRTCPeerConnection'
