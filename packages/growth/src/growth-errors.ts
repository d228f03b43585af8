/** A record of the agent's growth breaks one of its rules. */
export class GrowthContractError extends Error {
  override readonly name: string = 'GrowthContractError'
  readonly code: string = 'growth_profile_contract_violation'
}

/** Nobody knows a time zone of this name. Forms point at the field. */
export class GrowthTimeZoneError extends GrowthContractError {
  override readonly name = 'GrowthTimeZoneError'
  override readonly code = 'growth_time_zone_unknown'

  constructor() {
    super('The time zone of the dream settings is unknown')
  }
}

export function contractError(): GrowthContractError {
  return new GrowthContractError('The growth profile violates its contract')
}
