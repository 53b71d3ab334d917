import { checkSampleRate, commonSampleRates, sampleRateLimits } from '../../audio/sample-rates';
import { buildElement } from '../../core/ui/element';
import { buildNumberField } from '../../core/ui/number-field';

/** A field for any rate and the usual ones that it suggests. Both belong on the page. */
export function buildRateField(rate: number): [field: HTMLInputElement, suggestions: HTMLDataListElement] {
  const id = 'common-sample-rates';
  const field = buildNumberField({
    ...sampleRateLimits,
    step: 1,
    value: rate,
    list: id,
    'data-hint': checkSampleRate(Number.NaN),
  });
  const options = commonSampleRates.map((value) => buildElement('option', { value }));
  return [field, buildElement('datalist', { id }, options)];
}
