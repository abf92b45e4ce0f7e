// Import this before sheets are read or calculated: the host writes numbers as the user's windows do.
import { setUserCountry } from "#bridge/shared/office/local-forms.ts";
import { findCountryLocale } from "#host/base/country-locale.ts";

setUserCountry(findCountryLocale());
